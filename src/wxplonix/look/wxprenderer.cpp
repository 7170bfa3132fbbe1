#include "look/wxprenderer.h"

#include <wx/dcgraph.h>

#include <wx/wxpdrawing.h>
#include <wx/wxplonixcolors.h>

namespace plonix {
namespace {

/// The colors of a check mark or a radio mark, which look like a raised or a pressed button.
struct MarkColors {
    wxColour ring;
    wxColour face;
    wxColour upper;
    wxColour lower;

    explicit MarkColors(int flags)
    {
        const bool checked = flags & wxCONTROL_CHECKED;
        ring = wxpGetColor(ColorName::WindowBGDarker);
        face = wxpGetColor(checked ? ColorName::Selected : ColorName::ButtonFace);
        upper = wxpGetColor(checked ? ColorName::Dark3D : ColorName::Light3D);
        lower = wxpGetColor(checked ? ColorName::Light3D : ColorName::Dark3D);
        if (flags & wxCONTROL_DISABLED) {
            for (wxColour* color : {&ring, &face, &upper, &lower})
                *color = Faded(*color);
        }
    }
};

constexpr int k_Highlight = 25;

void Fill(wxDC& dc, const wxRect& rectangle, const wxColour& color)
{
    const wxDCBrushChanger brush(dc, color);
    dc.DrawRectangle(rectangle);
}

/// Fills the rectangle and then its left column and its top row.
void DrawBevel(wxDC& dc, const wxRect& r, const wxColour& upper, const wxColour& lower)
{
    Fill(dc, r, lower);
    Fill(dc, wxRect(r.x, r.y, 1, r.height), upper);
    Fill(dc, wxRect(r.x, r.y, r.width, 1), upper);
}

/// The angles are in degrees, counterclockwise from three o'clock.
void DrawArc(wxDC& dc, const wxRect& r, double start, double end, const wxColour& color)
{
    const wxDCBrushChanger brush(dc, color);
    dc.DrawEllipticArc(r.x, r.y, r.width, r.height, start, end);
}

void DrawRoundBevel(wxDC& dc, const wxRect& r, const wxColour& upper, const wxColour& lower,
                    const wxColour& between)
{
    DrawArc(dc, r, 0, 360, lower);
    DrawArc(dc, r, 35, 215, upper);
    DrawArc(dc, r, 25, 45, between);
    DrawArc(dc, r, 205, 225, between);
}

}

void wxpRenderer::DrawSplitterBorder(wxWindow*, wxDC&, const wxRect&, int) {}

void wxpRenderer::DrawSplitterSash(wxWindow* window, wxDC& dc, const wxSize& size, wxCoord position,
                                   wxOrientation orientation, int)
{
    // Only the sash: panes without a background of their own would show the color too.
    const int width = GetSplitterParams(window).widthSash;
    const wxDCPenChanger noPen(dc, *wxTRANSPARENT_PEN);
    Fill(dc,
         orientation == wxVERTICAL ? wxRect(position, 0, width, size.y)
                                   : wxRect(0, position, size.x, width),
         wxpGetColor(ColorName::ButtonFace));
}

void wxpRenderer::DrawComboBoxDropButton(wxWindow* window, wxDC& dc, const wxRect& rectangle,
                                         int flags)
{
    {
        const wxDCPenChanger noPen(dc, *wxTRANSPARENT_PEN);
        Fill(dc, rectangle, wxpGetColor(ColorName::ButtonFace));
    }
    DrawDropArrow(window, dc, rectangle, flags);
}

void wxpRenderer::DrawDropArrow(wxWindow*, wxDC& dc, const wxRect& rectangle, int)
{
    const wxColour color = wxpGetColor(ColorName::ButtonText);
    const wxDCBrushChanger brush(dc, color);
    const wxDCPenChanger pen(dc, ThinPen(color));
    constexpr int k_MaximumHeight = 8;
    wxRect area = wxRect(rectangle).Deflate(2, 6);
    if (area.height > k_MaximumHeight)
        area.Deflate(0, (area.height - k_MaximumHeight) / 2);
    const int right = area.x + area.width;
    const wxPoint corners[] = {
        {right - 9, area.y}, {right - 1, area.y}, {right - 5, area.y + area.height - 1}};
    dc.DrawPolygon(std::size(corners), corners);
}

void wxpRenderer::DrawCheckBox(wxWindow*, wxDC& dc, const wxRect& rectangle, int flags)
{
    MarkColors colors(flags);
    if (!(flags & wxCONTROL_DISABLED) && flags & (wxCONTROL_FOCUSED | wxCONTROL_CURRENT)) {
        for (wxColour* color : {&colors.ring, &colors.face, &colors.upper, &colors.lower})
            *color = Brighten(*color, k_Highlight);
    }

    const wxDCPenChanger noPen(dc, *wxTRANSPARENT_PEN);
    wxRect r = rectangle;
    Fill(dc, r, colors.ring);
    DrawBevel(dc, r.Deflate(1), colors.upper, colors.lower);
    DrawBevel(dc, r.Deflate(1), Blend(colors.upper, colors.face, 0.5),
              Blend(colors.lower, colors.face, 0.5));
    Fill(dc, r.Deflate(1), colors.face);
}

void wxpRenderer::DrawRadioBitmap(wxWindow*, wxDC& dc, const wxRect& rectangle, int flags)
{
    MarkColors colors(flags);
    if (flags & wxCONTROL_FOCUSED) {
        colors.upper = Brighten(colors.upper, k_Highlight);
        colors.lower = Brighten(colors.lower, k_Highlight);
        colors.ring = wxpGetColor(ColorName::WindowBG);
    }
    if (flags & wxCONTROL_CURRENT) {
        colors.face = Brighten(colors.face, k_Highlight);
        colors.ring = Brighten(colors.ring, k_Highlight);
    }
    const wxColour between = Blend(colors.lower, colors.upper, 0.5);

    wxGCDC smooth(wxGraphicsContext::CreateFromUnknownDC(dc));
    smooth.SetPen(*wxTRANSPARENT_PEN);
    wxRect r(rectangle.x, rectangle.y, rectangle.width + 1, rectangle.height + 1);
    DrawArc(smooth, r, 0, 360, colors.ring);
    for (const double towardsFace : {0.0, 0.33, 0.67}) {
        r.Deflate(1);
        DrawRoundBevel(smooth, r, Blend(colors.upper, colors.face, towardsFace),
                       Blend(colors.lower, colors.face, towardsFace),
                       Blend(between, colors.face, towardsFace));
    }
    DrawArc(smooth, r.Deflate(1), 0, 360, colors.face);
}

void wxpRenderer::DrawFocusRect(wxWindow*, wxDC& dc, const wxRect& rectangle, int)
{
    // On a light background, the highlight color would be invisible.
    const bool light = wxpGetColor(ColorName::WindowBG).GetLuminance() > 0.5;
    wxPen pen = ThinPen(light ? wxpGetColor(ColorName::Text)
                              : Brighten(wxpGetColor(ColorName::Light3D), 50));
    pen.SetStyle(wxPENSTYLE_DOT);
    const wxDCPenChanger outline(dc, pen);
    const wxDCBrushChanger noBrush(dc, *wxTRANSPARENT_BRUSH);
    dc.DrawRectangle(rectangle);
}

void wxpRenderer::DrawChoice(wxWindow*, wxDC& dc, const wxRect& r, int flags)
{
    const bool open = flags & wxCONTROL_SPECIAL;
    wxColour base = open ? wxpGetColor(ColorName::WindowBGDarker)
                         : Brighten(wxpGetColor(ColorName::WindowBGLighter), 25);
    if (flags & wxCONTROL_DISABLED)
        base = Faded(base);
    DrawGradedRectangle(dc, r, base, Brighten(base, open ? 12 : -22), 1.7f, GradedEdges::Both);

    const int right = r.x + r.width - 1;
    const int bottom = r.y + r.height - 1;
    const wxDCPenChanger upper(dc,
                               ThinPen(wxpGetColor(open ? ColorName::Dark3D : ColorName::Light3D)));
    dc.DrawLine(r.x, bottom, r.x, r.y);
    dc.DrawLine(r.x, r.y, right, r.y);
    const wxDCPenChanger lower(dc,
                               ThinPen(wxpGetColor(open ? ColorName::Light3D : ColorName::Dark3D)));
    dc.DrawLine(right, r.y, right, bottom);
    dc.DrawLine(right, bottom, r.x, bottom);
}

wxSplitterRenderParams wxpRenderer::GetSplitterParams(const wxWindow*)
{
    return wxSplitterRenderParams(5, 0, true);
}

}
