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

    /// The text, or the nearest number in the range.
    wxString GetValue() const;
    void SetValue(const wxString& value);

protected:
    wxSlider* m_Slider = nullptr;
    wxpTextCtrl* m_Text = nullptr;

private:
    void CreateSubControls(int value, int minimum, int maximum);
    wxString SliderText() const;
    /// In steps of the slider, and possibly out of its range.
    int TypedValue() const;
    void OnLabelChange();
    /// Lets the owner see that a part of this control has lost the focus.
    void Focus(wxFocusEvent& event);

    bool m_IsFloat;
};

} // namespace plonix
