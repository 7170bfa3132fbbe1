#include <wx/sortarrows.h>

#include <string_view>

#include <wx/image.h>
#include <wx/imaglist.h>

namespace plonix {
namespace {

/// 'x' is the body of the triangle and '-' its edge.
constexpr std::string_view k_Triangle[] = {
    "     -      ", "     x      ", "    -x-     ", "    xxx     ", "   -xxx-    ", "   xxxxx    ",
    "  -xxxxx-   ", "  xxxxxxx   ", " -xxxxxxx-  ", " xxxxxxxxx  ", "-xxxxxxxxx- ", "            "};
constexpr int k_ImageSize = std::size(k_Triangle);

wxBitmap DrawTriangle(bool up, const wxColour& body, const wxColour& edge)
{
    wxImage image(k_ImageSize, k_ImageSize);
    image.InitAlpha();
    for (int y = 0; y < k_ImageSize; y++) {
        for (int x = 0; x < k_ImageSize; x++) {
            const char pixel = k_Triangle[up ? y : k_ImageSize - 1 - y][x];
            const wxColour& color = pixel == 'x' ? body : edge;
            image.SetRGB(x, y, color.Red(), color.Green(), color.Blue());
            image.SetAlpha(x, y, pixel == ' ' ? wxALPHA_TRANSPARENT : wxALPHA_OPAQUE);
        }
    }
    return wxBitmap(image);
}

}

wxImageList& SortArrows()
{
    static wxImageList& s_Images = *[] {
        auto* const images = new wxImageList(k_ImageSize, k_ImageSize);
        for (const auto& [body, edge] : {std::pair("#000000", "#222222"), {"#DEA33E", "#7D5940"}}) {
            images->Add(DrawTriangle(/*up=*/true, wxColour(body), wxColour(edge)));
            images->Add(DrawTriangle(/*up=*/false, wxColour(body), wxColour(edge)));
        }
        return images;
    }();
    return s_Images;
}

}
