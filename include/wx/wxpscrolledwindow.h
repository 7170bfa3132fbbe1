#pragma once

#include <wx/wxpcolormanaged.h>

#include <wx/scrolwin.h>

namespace plonix {

class wxpScrolledWindow : public wxScrolledWindow, public wxpColorManaged {
public:
    /// For creation in two steps: call Create and Manage later.
    wxpScrolledWindow() = default;
    explicit wxpScrolledWindow(wxWindow* parent, int id = wxID_ANY,
                               const wxPoint& position = wxDefaultPosition,
                               const wxSize& size = wxDefaultSize,
                               long style = wxScrolledWindowStyle,
                               const wxString& name = wxASCII_STR(wxPanelNameStr));
};

/// Lets the mouse wheel scroll the page that contains the control. Most controls would change their
/// value instead, which nobody notices while scrolling.
void ScrollPageWithWheel(wxWindow* control);

} // namespace plonix
