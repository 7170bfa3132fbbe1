#pragma once

#include <wx/wxppanel.h>

class wxSlider;

namespace plonix {

class wxpTextCtrl;

/// A text box for a number, with a slider beside it.
class wxpSlider : public wxpPanel {
public:
    wxpSlider(wxWindow* parent, int id, int value, int minimum, int maximum);
    /// With three decimals.
    wxpSlider(wxWindow* parent, int id, double value, double minimum, double maximum);

    wxString GetValue() const;
    void SetValue(const wxString& value);

protected:
    wxSlider* m_Slider = nullptr;
    wxpTextCtrl* m_Text = nullptr;

private:
    void CreateSubControls(int value, int minimum, int maximum);
    void OnSliderChange();
    void OnLabelChange();
    /// Lets the owner see that a part of this control has lost the focus.
    void Focus(wxFocusEvent& event);

    bool m_IsFloat;
};

} // namespace plonix
