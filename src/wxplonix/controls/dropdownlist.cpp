#include "controls/dropdownlist.h"

#include <wx/wxpdrawing.h>
#include <wx/wxplonixcolors.h>

namespace plonix {

long WithoutBorder(long style)
{
    return style & wxBORDER_MASK ? style : style | wxBORDER_NONE;
}

void DrawListText(wxDC& dc, const wxRect& rectangle, const wxString& text, bool selected)
{
    dc.SetTextForeground(wxpGetColor(selected ? ColorName::WindowBGDarker : ColorName::Text));
    const int height = dc.GetTextExtent(text).y;
    dc.DrawText(text, rectangle.x + 6, rectangle.y + (rectangle.height - height) / 2);
}

void DrawListBackground(wxDC& dc, const wxRect& rectangle, bool selected)
{
    if (selected) {
        const wxColour color = wxpGetColor(ColorName::Selected);
        DrawGradedRectangle(dc, rectangle, color, Brighten(color, -25), 2.2f, GradedEdges::Both);
        return;
    }
    const wxDCPenChanger noPen(dc, *wxTRANSPARENT_PEN);
    const wxDCBrushChanger brush(dc, wxpGetColor(ColorName::WindowBGLighter));
    dc.DrawRectangle(rectangle);
}

}
