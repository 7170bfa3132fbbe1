#pragma once

#include <wx/wxpcolormanaged.h>

#include <wx/checkbox.h>

namespace plonix {

/// Sends wxEVT_CHECKBOX when the user changes the value.
class wxpCheckBox : public wxCheckBoxBase, public wxpColorManaged {
public:
    wxpCheckBox(wxWindow* parent, int id, const wxString& label,
                const wxPoint& position = wxDefaultPosition, const wxSize& size = wxDefaultSize,
                long style = 0, const wxValidator& validator = wxDefaultValidator,
                const wxString& name = wxASCII_STR(wxCheckBoxNameStr));

    bool GetValue() const override;
    /// Sends no event.
    void SetValue(bool value) override;
    bool Enable(bool enable = true) override;
    void SetLabel(const wxString& label) override;
    wxString GetLabel() const override;

protected:
    /// Draws the mark. `flags` are those of wxRendererNative.
    virtual void DrawButton(wxDC& dc, const wxRect& rectangle, int flags);
    virtual wxEventType ClickEventType() const;
    /// Changes the value as a click does.
    virtual void HandleClick();

    wxSize DoGetBestClientSize() const override;

private:
    void Paint(wxPaintEvent& event);
    void Click();

    bool m_Value = false;
    bool m_Hover = false;
    bool m_Pressed = false;
    wxString m_Label;
};

} // namespace plonix
