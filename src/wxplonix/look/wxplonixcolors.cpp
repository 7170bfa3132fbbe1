#include <wx/wxplonixcolors.h>

#include <wx/toplevel.h>

#include <plonix/components.h>
#include <wx/wxpstring.h>
#include <zelk/application.h>
#include <zelk/calltrace.h>
#include <zelk/inifile.h>
#include <zelk/log.h>

#include "look/nativestyle.h"

namespace plonix {
namespace {

struct ColorRow {
    const char* label;
    /// 0xRRGGBB in the schemes Light, Lighter, Dark and Darker.
    unsigned builtIn[4];
};

/// Indexed by ColorName.
constexpr ColorRow k_Colors[] = {
    {"WindowBG", {0xB9B9B9, 0xE9E9E9, 0x484848, 0x202020}},
    {"WindowBGLighter", {0xD2D2D2, 0xFFFFFF, 0x5C5C5C, 0x3A3A3A}},
    {"WindowBGDarker", {0xA8A8A8, 0xD7D7D7, 0x383838, 0x0C0C0C}},
    {"Text", {0x343434, 0x0A0A0A, 0xEBEBEB, 0xCDCDCD}},
    {"TextRed", {0xEB1E13, 0xF5190C, 0xFF3C21, 0xEB2817}},
    {"TextOrange", {0xB86300, 0xBF5000, 0xFF8800, 0xEB9C00}},
    {"TextYellow", {0xA5911C, 0xF2E313, 0xFFE100, 0xEBD200}},
    {"TextGreen", {0x007300, 0x00A500, 0x00FF00, 0x00EB00}},
    {"TextCyan", {0x00A6A6, 0x00A6A6, 0x00FFFF, 0x00EBEB}},
    {"TextBlue", {0x001FA6, 0x001FA6, 0x8499F5, 0x8296EB}},
    {"TextIndigo", {0x8800FF, 0x8800FF, 0x932EFF, 0x932EFF}},
    {"TextViolet", {0xE100CD, 0xE100CD, 0xFF00E6, 0xEB00E6}},
    {"TextDarkRed", {0xB9190A, 0xB9190A, 0xB9190A, 0xB9190A}},
    {"TextDarkOrange", {0x985200, 0x844400, 0xC87F2A, 0xC87F2A}},
    {"TextDarkYellow", {0xBEB437, 0xBEB437, 0xBEB437, 0xBEB437}},
    {"TextDarkGreen", {0x1FA600, 0x1FA600, 0x50BE37, 0x50BE37}},
    {"TextDarkCyan", {0x28B4B4, 0x28B4B4, 0x28B4B4, 0x28B4B4}},
    {"TextDarkBlue", {0x0000A5, 0x0000A5, 0x0000A5, 0x0000A5}},
    {"TextDarkIndigo", {0x6C3494, 0x6C3494, 0x7B5C9C, 0x7B5C9C}},
    {"TextDarkViolet", {0x911A74, 0x911A74, 0xD60987, 0xD60987}},
    {"TextGrey", {0x555A69, 0x555A69, 0xA0AABE, 0xA0AABE}},
    {"3DLight", {0xA5A5A5, 0xCDCDCD, 0xA5A5A5, 0x919191}},
    {"3DDark", {0x454545, 0x373737, 0x454545, 0x313131}},
    {"ButtonFace", {0x9B9B9B, 0xC8C8C8, 0x6C6C6C, 0x4B4B4B}},
    {"ButtonText", {0x000000, 0x000000, 0xFFFFFF, 0xEBEBEB}},
    {"Selected", {0xDEA33E, 0xFAA923, 0xE0913D, 0xC78110}},
    {"Header", {0xA8A8A8, 0xD3D3D3, 0x737373, 0x373737}},
};
static_assert(std::size(k_Colors) == k_ColorCount);

constexpr const char* k_SchemeKey = "scheme";

using SchemeColors = std::array<wxColour, k_ColorCount>;
using ColorTable = std::array<SchemeColors, k_ColorSchemeCount>;

ColorTable BuiltInColors()
{
    ColorTable table;
    for (int name = 0; name < k_ColorCount; name++) {
        for (size_t scheme = 0; scheme < std::size(k_Colors[name].builtIn); scheme++) {
            const unsigned rgb = k_Colors[name].builtIn[scheme];
            table[scheme][name].Set(rgb >> 16, rgb >> 8 & 0xFF, rgb & 0xFF);
        }
    }
    table[int(ColorScheme::Custom)] = table[int(ColorScheme::Dark)];
    return table;
}

ColorTable s_Colors = BuiltInColors();
ColorScheme s_Scheme = ColorScheme::Dark;

SchemeColors& CustomColors()
{
    return s_Colors[int(ColorScheme::Custom)];
}

/// A custom color that the file does not mention has this value.
const wxColour& DefaultCustomColor(int name)
{
    return s_Colors[int(ColorScheme::Dark)][name];
}

bool IsScheme(int number)
{
    return number >= 0 && number < k_ColorSchemeCount;
}

/// All graphical programs of a user share this file.
Path ColorsFile()
{
    return File::GetUserDir().Branch(true, true) / "Colors.ini";
}

String KeyOf(int name)
{
    return String().AppendSigned(name);
}

void SaveColors()
{
    IniFile file;
    file.SetValue("", k_SchemeKey, int(s_Scheme));
    for (int name = 0; name < k_ColorCount; name++) {
        const wxColour& color = CustomColors()[name];
        if (color != DefaultCustomColor(name))
            file.SetValue("", KeyOf(name), FromWx(color.GetAsString(wxC2S_HTML_SYNTAX)));
    }

    try {
        file.Save(ColorsFile());
    } catch (const Exception&) {
        // It has been logged, and the scheme still applies to the running programs.
    }
}

/// Programs that somebody else has started read the file when they start next.
void NotifyStartedPrograms()
{
    for (int component = Components::k_Master; component <= Components::k_Framewatch; component++) {
        if (!Components::DidStart(component))
            continue;
        const String name = Components::GetName(component);
        LogInfo("Notifying color changed to: " + name);
        if (!Application::SendRequest(Components::PipeName(name), "COLORS"))
            LogDebug(name + " is not listening for requests");
    }
}

void RecolorWindows()
{
    UpdateNativeStyle();
    for (wxWindow* window : wxTopLevelWindows) {
        wxSysColourChangedEvent event;
        event.SetEventObject(window);
        window->HandleWindowEvent(event);
    }
}

}

const char* wxpGetColorLabel(ColorName name)
{
    return k_Colors[int(name)].label;
}

wxColour wxpGetColor(ColorName name)
{
    return wxpGetColor(s_Scheme, name);
}

const wxColour& wxpGetColor(ColorScheme scheme, ColorName name)
{
    return s_Colors[int(scheme)][int(name)];
}

void wxpSetCustomColor(ColorName name, const wxColour& color)
{
    CustomColors()[int(name)] = color;
}

ColorScheme wxpSetColorScheme(ColorScheme scheme)
{
    _CallEntry here;

    if (scheme == ColorScheme::Query)
        return s_Scheme;

    s_Scheme = IsScheme(int(scheme)) ? scheme : ColorScheme::Dark;
    SaveColors();
    RecolorWindows();
    NotifyStartedPrograms();
    return s_Scheme;
}

void wxpLoadColorScheme()
{
    _CallEntry here;

    IniFile file;
    file.ExceptionLevel(LogLevel::Debug); // a new user has no file
    try {
        file.Load(ColorsFile());
    } catch (const Exception&) {
        RecolorWindows();
        return;
    }

    const int scheme = file.GetValue("", k_SchemeKey, int(s_Scheme));
    if (IsScheme(scheme))
        s_Scheme = ColorScheme(scheme);

    for (int name = 0; name < k_ColorCount; name++) {
        wxColour& color = CustomColors()[name];
        if (!color.Set(ToWx(file.GetValue("", KeyOf(name), String()))))
            color = DefaultCustomColor(name);
    }
    RecolorWindows();
}

}
