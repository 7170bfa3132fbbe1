#pragma once

#include <algorithm>

#include <wx/dc.h>
#include <wx/pen.h>

namespace plonix {

/// Adds `amount` to red, green and blue.
wxColour Brighten(const wxColour& color, int amount);
inline wxColour Brighten(const wxColour& color, int red, int green, int blue)
{
    const auto add = [](int channel, int amount) {
        return static_cast<unsigned char>(std::clamp(channel + amount, 0, 255));
    };
    return {add(color.Red(), red), add(color.Green(), green), add(color.Blue(), blue)};
}
/// `a` at `ratio` 0, `b` at 1.
wxColour Blend(const wxColour& a, const wxColour& b, double ratio);
/// How disabled parts of owner-drawn controls look.
wxColour Faded(const wxColour& color);
/// A solid pen, one pixel wide, with sharp corners.
wxPen ThinPen(const wxColour& color);

/// Which rows of a graded rectangle have the edge color.
enum class GradedEdges { None, Top, Bottom, Both };

/// Fills the rectangle with `inner`, which turns into `edge` towards the given edges. A larger
/// `exponent` makes the border narrower.
void DrawGradedRectangle(wxDC& dc, const wxRect& rectangle, const wxColour& inner,
                         const wxColour& edge, float exponent, GradedEdges edges);

} // namespace plonix
