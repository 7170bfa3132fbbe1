#include <wx/wxplonixcolors.h>

#include "support/application.h"
#include "support/files.h"

#include <zelk/file.h>

namespace {

using namespace plonix;

constexpr ColorName k_Background = ColorName::WindowBG;

zelk::Path ColorsFile()
{
    return zelk::File::GetUserDir().Branch(true, true) / "Colors.ini";
}

std::string SavedColors()
{
    std::ifstream file(ColorsFile().c_str());
    std::string text(std::istreambuf_iterator<char>(file), {});
    std::erase_if(text, [](char c) { return c == ' ' || c == '\t' || c == '\r'; });
    return text;
}

void SaveColors(const std::string& text)
{
    std::ofstream(ColorsFile().c_str()) << text;
}

TEST(Colors, StartWithTheDarkScheme)
{
    wxpLoadColorScheme(); // there is no file
    EXPECT_EQ(wxpSetColorScheme(ColorScheme::Query), ColorScheme::Dark);
    EXPECT_EQ(wxpGetColor(k_Background), wxColour(72, 72, 72));
    EXPECT_EQ(wxpGetColor(ColorScheme::Custom, ColorName::Header), wxColour(115, 115, 115));
    EXPECT_EQ(SavedColors(), "");
}

TEST(Colors, SaveTheSchemeAndTheChangedCustomColors)
{
    EXPECT_EQ(wxpSetColorScheme(ColorScheme::Light), ColorScheme::Light);
    EXPECT_EQ(wxpGetColor(ColorName::Header), wxColour(168, 168, 168));
    EXPECT_EQ(SavedColors(), "scheme=0\n\n");

    wxpSetCustomColor(k_Background, wxColour(10, 20, 30));
    wxpSetColorScheme(ColorScheme::Custom);
    EXPECT_EQ(SavedColors(), "0=#0A141E\nscheme=4\n\n");

    EXPECT_EQ(wxpSetColorScheme(ColorScheme(7)), ColorScheme::Dark);
}

TEST(Colors, FollowTheFileOfAnotherProgram)
{
    SaveColors("scheme=4\r\n0=#0A141E\r\n5=#FF0000\r\n7=\r\n8=nonsense\r\n");
    wxpLoadColorScheme();
    EXPECT_EQ(wxpGetColor(k_Background), wxColour(10, 20, 30));
    EXPECT_EQ(wxpGetColor(ColorName::TextOrange), wxColour(255, 0, 0));
    EXPECT_EQ(wxpGetColor(ColorName::TextGreen), wxColour(0, 255, 0));
    EXPECT_EQ(wxpGetColor(ColorName::TextCyan), wxColour(0, 255, 255));

    // The other user interface has set the color back, and then written an unknown scheme.
    SaveColors("scheme=9\r\n");
    wxpLoadColorScheme();
    EXPECT_EQ(wxpSetColorScheme(ColorScheme::Query), ColorScheme::Custom);
    EXPECT_EQ(wxpGetColor(k_Background), wxColour(72, 72, 72));
}

}
