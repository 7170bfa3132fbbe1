#pragma once

#include <wx/wxpcheckbox.h>

#include <wx/radiobut.h>

namespace plonix {

/// A group begins with a button that has wxRB_GROUP, which is selected at first. Sends
/// wxEVT_RADIOBUTTON when the user clicks it.
class wxpRadioButton : public wxpCheckBox {
public:
    wxpRadioButton(wxWindow* parent, int id, const wxString& label,
                   const wxPoint& position = wxDefaultPosition, const wxSize& size = wxDefaultSize,
                   long style = 0, const wxValidator& validator = wxDefaultValidator,
                   const wxString& name = wxASCII_STR(wxRadioButtonNameStr));

    /// Selecting a button deselects the others of its group.
    void SetValue(bool value) override;

protected:
    void DrawButton(wxDC& dc, const wxRect& rectangle, int flags) override;
    wxEventType ClickEventType() const override;
    void HandleClick() override;
};

} // namespace plonix
