#pragma once

#include <wx/aui/auibook.h>

namespace plonix {

/// Draws the tabs of wxpNotebook in the colors of the current scheme.
class wxpTabArt : public wxAuiGenericTabArt {
public:
    wxpTabArt();

    wxAuiTabArt* Clone() override;
    void DrawBackground(wxDC& dc, wxWindow* window, const wxRect& rectangle) override;
    void DrawTab(wxDC& dc, wxWindow* window, const wxAuiNotebookPage& page,
                 const wxRect& inRectangle, int closeButtonState, wxRect* outTab, wxRect* outButton,
                 int* xExtent) override;
    void DrawButton(wxDC& dc, wxWindow* window, const wxRect& inRectangle, int id, int state,
                    int orientation, wxRect* outButton) override;
    void UpdateColoursFromSystem() override;

private:
    bool HasTabsAtBottom() const { return m_flags & wxAUI_NB_BOTTOM; }
    void DrawFace(wxDC& dc, const wxRect& tab, bool active) const;
    /// Returns the rectangle of the bitmap and the caption.
    wxRect DrawLabel(wxDC& dc, wxWindow* window, const wxAuiNotebookPage& page, int left,
                     int middle) const;
    wxRect DrawCloseButton(wxDC& dc, wxWindow* window, const wxRect& tab, int state) const;
};

}
