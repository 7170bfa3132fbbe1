#pragma once

#include <zelk/types.h>

#include <wx/colour.h>

namespace plonix {
using namespace zelk;

/// The numbers are stored in "Colors.ini".
enum class ColorScheme : int {
    Light,
    Lighter,
    Dark,
    Darker,
    Custom,
    /// Makes wxpSetColorScheme return the current scheme without changing it.
    Query = 6
};

/// The numbers are stored in "Colors.ini".
enum class ColorName : int {
    WindowBG,
    WindowBGLighter,
    WindowBGDarker,
    Text,
    TextRed,
    TextOrange,
    TextYellow,
    TextGreen,
    TextCyan,
    TextBlue,
    TextIndigo,
    TextViolet,
    TextDarkRed,
    TextDarkOrange,
    TextDarkYellow,
    TextDarkGreen,
    TextDarkCyan,
    TextDarkBlue,
    TextDarkIndigo,
    TextDarkViolet,
    TextGrey,
    Light3D,
    Dark3D,
    ButtonFace,
    ButtonText,
    Selected,
    Header
};

constexpr int k_ColorCount = 27;
constexpr int k_ColorSchemeCount = 5;

/// The label of a color in the settings, such as "3DLight".
const char* wxpGetColorLabel(ColorName name);

/// The color in the current scheme. Ask again at each paint, because the scheme can change.
wxColour wxpGetColor(ColorName name);
const wxColour& wxpGetColor(ColorScheme scheme, ColorName name);

/// Neither saves the color nor refreshes any window; wxpSetColorScheme(ColorScheme::Custom) does.
void wxpSetCustomColor(ColorName name, const wxColour& color);

/// Switches to the scheme, saves it, recolours all windows and notifies the programs that this one
/// has started. Returns the current scheme.
ColorScheme wxpSetColorScheme(ColorScheme scheme);

/// Reads the scheme and the custom colors that the user's graphical programs share, and applies
/// them to all windows.
void wxpLoadColorScheme();

} // namespace plonix
