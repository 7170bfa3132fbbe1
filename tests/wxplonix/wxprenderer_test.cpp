#include "themed.h"

#include <wx/dcmemory.h>
#include <wx/image.h>
#include <wx/wxpdrawing.h>

namespace {

using namespace plonix;

/// Returns the red channel of the pixels, which are all grey.
std::vector<int> Column(const wxBitmap& picture, int x)
{
    const wxImage image = picture.ConvertToImage();
    std::vector<int> greys;
    for (int y = 0; y < image.GetHeight(); y++)
        greys.push_back(image.GetRed(x, y));
    return greys;
}

using Renderer = test::Themed;

TEST_F(Renderer, DrawsARaisedCheckBox)
{
    wxBitmap picture(13, 13);
    {
        wxMemoryDC dc(picture);
        wxRendererNative::Get().DrawCheckBox(m_Panel, dc, wxRect(0, 0, 13, 13));
    }
    // The ring, the bevel, half the bevel and the face.
    EXPECT_EQ(Column(picture, 6),
              (std::vector{56, 165, 136, 108, 108, 108, 108, 108, 108, 108, 88, 69, 56}));
}

TEST_F(Renderer, GradesARectangleTowardsItsEdges)
{
    wxBitmap picture(1, 8);
    const wxRect all(0, 0, 1, 8);
    const auto drawn = [&](GradedEdges edges) {
        wxMemoryDC dc(picture);
        DrawGradedRectangle(dc, all, wxColour(0, 0, 0), wxColour(100, 100, 100), 1, edges);
        dc.SelectObject(wxNullBitmap);
        return Column(picture, 0);
    };
    EXPECT_EQ(drawn(GradedEdges::None), std::vector(8, 0));
    EXPECT_EQ(drawn(GradedEdges::Both), (std::vector{100, 75, 50, 25, 25, 50, 75, 100}));
    EXPECT_EQ(drawn(GradedEdges::Top), (std::vector{100, 75, 50, 25, 25, 25, 25, 25}));
    EXPECT_EQ(drawn(GradedEdges::Bottom), (std::vector{25, 25, 25, 25, 25, 50, 75, 100}));
}

}
