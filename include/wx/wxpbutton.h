#pragma once

#include <wx/wxpcolormanaged.h>

#include <wx/button.h>
#include <wx/control.h>
#include <wx/weakref.h>

namespace plonix {

/// A push button. The focused button of a dialog is also its default button, and returns that role
/// when it loses the focus. Sends wxEVT_BUTTON.
class wxpButton : public wxControl, public wxpColorManaged {
public:
    /// The button neither becomes the default button nor changes when it gets the focus.
    static constexpr long k_IgnoreFocus = 0x0002;

    /// With wxBU_EXACTFIT the button is as small as its label allows.
    wxpButton(wxWindow* parent, int id, const wxString& label = {},
              const wxPoint& position = wxDefaultPosition, const wxSize& size = wxDefaultSize,
              long style = 0, const wxValidator& validator = wxDefaultValidator,
              const wxString& name = wxASCII_STR(wxButtonNameStr));

    /// Makes this the default button of its top-level window, and returns the previous one.
    wxWindow* SetDefault();
    bool IsDefault() const;
    /// Does what a click does, also if the button is disabled.
    void EmulateClick();
    bool Enable(bool enable = true) override;
    void SetLabel(const wxString& label) override;

protected:
    void SetNormal();
    /// Brightens the button while the mouse is over it.
    void Hilight(bool on);

private:
    void Paint(wxPaintEvent& event);
    void Focus(wxFocusEvent& event);
    void Mouse(wxMouseEvent& event);
    void Key(wxKeyEvent& event);
    void SetMinimumSize();

    wxWeakRef<wxWindow> m_SavedDefault;
    bool m_Hilighted = false;
    /// A release only counts as a click if the press was received too.
    bool m_Pressed = false;
};

} // namespace plonix
