#include <wx/wxpdrawing.h>

#include <cmath>

#include <wx/dc.h>

#include <wx/wxplonixcolors.h>

namespace plonix {

wxColour Brighten(const wxColour& color, int amount)
{
    const auto channel = [amount](int value) { return std::clamp(value + amount, 0, 255); };
    return wxColour(channel(color.Red()), channel(color.Green()), channel(color.Blue()));
}

wxColour Blend(const wxColour& a, const wxColour& b, double ratio)
{
    const double right = std::clamp(ratio, 0.0, 1.0);
    const double left = 1 - right;
    const auto channel = [=](int x, int y) { return static_cast<int>(x * left + y * right); };
    return wxColour(channel(a.Red(), b.Red()), channel(a.Green(), b.Green()),
                    channel(a.Blue(), b.Blue()));
}

wxColour Faded(const wxColour& color)
{
    return Blend(color, wxpGetColor(ColorName::WindowBG), 0.3);
}

wxPen ThinPen(const wxColour& color)
{
    wxPen pen(color);
    pen.SetJoin(wxJOIN_MITER);
    pen.SetCap(wxCAP_BUTT);
    return pen;
}

void DrawGradedRectangle(wxDC& dc, const wxRect& rectangle, const wxColour& inner,
                         const wxColour& edge, float exponent, GradedEdges edges)
{
    const wxDCPenChanger noPen(dc, *wxTRANSPARENT_PEN);
    if (edges == GradedEdges::None) {
        const wxDCBrushChanger brush(dc, inner);
        dc.DrawRectangle(rectangle);
        return;
    }

    // Each band covers the inner part of the previous one.
    const int bands = rectangle.height / 2;
    wxRect rest = rectangle;
    for (int band = 0; band < bands; band++) {
        const float ratio = std::pow(float(bands - band) / float(bands), exponent);
        const wxDCBrushChanger brush(dc, Blend(inner, edge, ratio));
        dc.DrawRectangle(rest);
        if (edges != GradedEdges::Bottom) {
            rest.y++;
            rest.height--;
        }
        if (edges != GradedEdges::Top)
            rest.height--;
    }
}

}
