#pragma once

#include <wx/aui/aui.h>

namespace plonix {

/// Draws the sashes and borders between the tab groups of wxpNotebook in the colors of the current
/// scheme.
class wxpDockArt : public wxAuiDefaultDockArt {
public:
    wxpDockArt();

    wxAuiDockArt* Clone() override;
    void DrawSash(wxDC& dc, wxWindow* window, int orientation, const wxRect& rectangle) override;
    void DrawBorder(wxDC& dc, wxWindow* window, const wxRect& rectangle,
                    wxAuiPaneInfo& pane) override;
    void UpdateColoursFromSystem() override;
};

}
