#pragma once

#include <wx/dc.h> // which renderer.h needs
#include <wx/renderer.h>

namespace plonix {

/// Draws check marks, choices and splitters in the colors of the current scheme.
class wxpRenderer : public wxDelegateRendererNative {
public:
    wxpRenderer() : wxDelegateRendererNative(GetDefault()) {}

    void DrawSplitterBorder(wxWindow* window, wxDC& dc, const wxRect& rectangle,
                            int flags) override;
    void DrawSplitterSash(wxWindow* window, wxDC& dc, const wxSize& size, wxCoord position,
                          wxOrientation orientation, int flags) override;
    void DrawComboBoxDropButton(wxWindow* window, wxDC& dc, const wxRect& rectangle,
                                int flags) override;
    void DrawDropArrow(wxWindow* window, wxDC& dc, const wxRect& rectangle, int flags) override;
    void DrawCheckBox(wxWindow* window, wxDC& dc, const wxRect& rectangle, int flags) override;
    void DrawFocusRect(wxWindow* window, wxDC& dc, const wxRect& rectangle, int flags) override;
    void DrawChoice(wxWindow* window, wxDC& dc, const wxRect& rectangle, int flags) override;
    void DrawRadioBitmap(wxWindow* window, wxDC& dc, const wxRect& rectangle, int flags) override;
    wxSplitterRenderParams GetSplitterParams(const wxWindow* window) override;
};

}
