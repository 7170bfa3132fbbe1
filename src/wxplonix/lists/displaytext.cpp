#include "lists/displaytext.h"

#include <wx/wxpstring.h>

namespace plonix {
namespace {

constexpr int k_MinLength = 5;
/// The first cut. Shorter ones would leave a text that is longer with the dots than without.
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

const DisplayTexts::Shortened& DisplayTexts::Get(const String& text, int width, const wxDC& dc)
{
    constexpr size_t k_MaxTexts = 10'000;
    auto& texts = TextsIn(dc.GetFont()).texts;
    Key key{text, width};
    const auto known = texts.find(key);
    if (known != texts.end())
        return known->second;

    if (texts.size() >= k_MaxTexts)
        texts.clear();
    String line = text;
    line.ReplaceAny("\r\n", " ");
    const wxString shortened = FormatDisplayString(line, width, dc);
    return texts.emplace(std::move(key), Shortened{shortened, width}).first->second;
}

DisplayTexts::FontTexts& DisplayTexts::TextsIn(const wxFont& font)
{
    const auto known = std::ranges::find(m_Fonts, font, &FontTexts::font);
    if (known != m_Fonts.end())
        return *known;
    constexpr size_t k_MaxFonts = 8;
    if (m_Fonts.size() >= k_MaxFonts)
        m_Fonts.clear();
    return m_Fonts.emplace_back(font);
}

}
