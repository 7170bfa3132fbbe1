#include "controls/wxpdockart.h"

#include <wx/wxpdrawing.h>
#include <wx/wxplonixcolors.h>

namespace plonix {

wxpDockArt::wxpDockArt()
{
    wxpDockArt::UpdateColoursFromSystem();
}

wxAuiDockArt* wxpDockArt::Clone()
{
    return new wxpDockArt(*this);
}

void wxpDockArt::UpdateColoursFromSystem()
{
    for (const int part : {wxAUI_DOCKART_BACKGROUND_COLOUR, wxAUI_DOCKART_BORDER_COLOUR})
        SetColour(part, wxpGetColor(ColorName::WindowBGDarker));
}

void wxpDockArt::DrawSash(wxDC& dc, wxWindow*, int, const wxRect& rectangle)
{
    const wxColour color = wxpGetColor(ColorName::ButtonFace);
    const wxDCBrushChanger brush(dc, color);
    const wxDCPenChanger pen(dc, ThinPen(color));
    dc.DrawRectangle(rectangle);
}

void wxpDockArt::DrawBorder(wxDC& dc, wxWindow*, const wxRect& rectangle, wxAuiPaneInfo&)
{
    const wxColour window = wxpGetColor(ColorName::WindowBG);
    const wxDCPenChanger pen(dc, ThinPen(Brighten(window, window.Green() < 128 ? 48 : -48)));
    const wxDCBrushChanger noBrush(dc, *wxTRANSPARENT_BRUSH);
    dc.DrawRectangle(rectangle);
}

}
