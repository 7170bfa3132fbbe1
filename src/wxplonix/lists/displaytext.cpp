#include "lists/displaytext.h"

#include <wx/wxpstring.h>

namespace plonix {
namespace {

constexpr int k_MinLength = 5;
/// The first cut. Shorter ones would leave a string that is longer with the dots than without.
constexpr int k_MinCut = 4;

wxString CutMiddle(const wxString& text, int cut)
{
    const int length = static_cast<int>(text.length());
    const int keep = (length - cut) / 2 + 1;
    return text.Left(keep) + wxS("...") + text.Mid(keep + cut);
}

}

wxString ShortenText(const wxString& text, int& width,
                     const std::function<int(const wxString&)>& measure)
{
    const int available = width;
    const int length = static_cast<int>(text.length());

    // Characters are at least a pixel wide, so a long text need not be measured to be cut.
    if (length < k_MinLength || length <= available) {
        width = measure(text);
        if (length < k_MinLength || width <= available)
            return text;
    }

    // The last cut leaves one character and the dots.
    int low = std::clamp(length - available, k_MinCut, length - 1);
    int high = length - 1;
    while (low < high) {
        const int cut = (low + high) / 2;
        if (measure(CutMiddle(text, cut)) <= available)
            high = cut;
        else
            low = cut + 1;
    }
    const wxString shortened = CutMiddle(text, low);
    width = measure(shortened);
    return shortened;
}

wxString FormatDisplayString(const String& text, int& width, const wxDC& dc)
{
    return ShortenText(ToWx(text), width,
                       [&dc](const wxString& part) { return dc.GetTextExtent(part).x; });
}

size_t DisplayTexts::Hash::operator()(const Key& key) const
{
    return std::hash<std::string>()(key.text) ^ static_cast<size_t>(key.width) << 32;
}

DisplayTexts::FontTexts::FontTexts(const wxDC& dc) : font(dc.GetFont()), height(dc.GetCharHeight())
{
    for (size_t c = 0; c < charWidths.size(); ++c)
        charWidths[c] = c < ' ' ? 0 : dc.GetTextExtent(wxUniChar(c)).x;
}

/// Adds the widths of ASCII characters, which exceed the width of the text because of kerning.
bool DisplayTexts::FontTexts::CertainlyFits(std::string_view text, int width) const
{
    for (const char c : text)
        if (c < ' ' || (width -= charWidths[c]) < 0)
            return false;
    return true;
}

const DisplayTexts::Shortened& DisplayTexts::Get(const String& text, int width, const wxDC& dc,
                                                 bool needsWidth)
{
    constexpr size_t k_MaxTexts = 10'000;
    FontTexts& font = TextsFor(dc);
    Key key{text, width};
    const auto known = font.texts.find(key);
    if (known != font.texts.end()) {
        Shortened& shortened = known->second;
        if (needsWidth && shortened.width < 0)
            shortened.width = dc.GetTextExtent(shortened.text).x;
        return shortened;
    }

    if (font.texts.size() >= k_MaxTexts)
        font.texts.clear();
    Shortened shortened{.text = {}, .width = -1, .height = font.height};
    if (!needsWidth && font.CertainlyFits(text, width))
        shortened.text = ToWx(text);
    else {
        String line = text;
        line.ReplaceAny("\r\n", " ");
        shortened.text = FormatDisplayString(line, width, dc);
        shortened.width = width;
    }
    return font.texts.emplace(std::move(key), std::move(shortened)).first->second;
}

DisplayTexts::FontTexts& DisplayTexts::TextsFor(const wxDC& dc)
{
    const auto known = std::ranges::find(m_Fonts, dc.GetFont(), &FontTexts::font);
    if (known != m_Fonts.end())
        return *known;
    constexpr size_t k_MaxFonts = 8;
    if (m_Fonts.size() >= k_MaxFonts)
        m_Fonts.clear();
    return m_Fonts.emplace_back(dc);
}

}
