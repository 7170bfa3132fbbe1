#pragma once

#include <array>
#include <functional>
#include <list>
#include <unordered_map>

#include <wx/dc.h>

#include <zelk/string.h>

namespace plonix {
using namespace zelk;

/// Cuts characters out of the middle of a string, and puts "..." in their place, until `measure`
/// returns at most `width`. A string of less than five characters is not shortened. Sets `width` to
/// the width of the returned text, which may still be too great.
wxString ShortenText(const wxString& text, int& width,
                     const std::function<int(const wxString&)>& measure);

/// The same for the font of `dc`.
wxString FormatDisplayString(const String& text, int& width, const wxDC& dc);

/// Keeps shortened texts and their widths, because measuring takes as long as drawing.
class DisplayTexts {
public:
    struct Shortened {
        wxString text;
        int width; ///< -1 if it was not measured
        int height;
    };

    /// Shortens the text as FormatDisplayString does. Line breaks become spaces. Does not measure a
    /// text that certainly fits, unless its width is needed. The result is valid until the next call.
    const Shortened& Get(const String& text, int width, const wxDC& dc, bool needsWidth);

private:
    struct Key {
        std::string text;
        int width;
        bool operator==(const Key&) const = default;
    };
    struct Hash {
        size_t operator()(const Key& key) const;
    };
    struct FontTexts {
        explicit FontTexts(const wxDC& dc);
        bool CertainlyFits(std::string_view text, int width) const;

        wxFont font;
        int height;
        std::array<int, 128> charWidths;
        std::unordered_map<Key, Shortened, Hash> texts;
    };

    FontTexts& TextsFor(const wxDC& dc);

    std::list<FontTexts> m_Fonts;
};

}
