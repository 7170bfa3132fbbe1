#pragma once

#include <optional>

#include <zelk/string.h>

namespace plonix {
using namespace zelk;

/// Returns the number of characters of a UTF-8 string.
int CountCharacters(std::string_view text);
/// Returns the part with the characters from `first` on. Returns an empty string past the end.
std::string_view Characters(std::string_view text, int first, int count);

/// The lines of a text viewer, with a selection of whole lines and the last search match, which
/// both stay with their lines when others are inserted or erased.
class TextLines {
public:
    struct Match {
        int line;
        int column; ///< in characters, as the length
        int length;
    };
    /// Lines from `first` to `last`.
    struct Range {
        int first;
        int last;
    };

    int Count() const { return static_cast<int>(m_Lines.size()); }
    const String& operator[](int line) const { return m_Lines[line]; }
    const std::vector<String>& All() const { return m_Lines; }

    /// Expands tabs, and converts a line that is not valid UTF-8. Inserts a sorted line before the
    /// first one that is not less than it. Returns its index.
    int Insert(String line, bool sorted);
    void Set(int index, String line);
    void Erase(int index);
    void Clear();

    /// Selects the lines between two, in either order and as far as they exist.
    void Select(int anchor, int end);
    void SelectNone() { m_Selection.reset(); }
    /// Moves the end of the selection, or begins one.
    void ExtendSelection(int end);
    std::optional<Range> Selection() const;
    bool IsSelected(int line) const;
    /// Returns the selected lines, each with a line end.
    String SelectedText() const;

    const std::optional<Match>& LastMatch() const { return m_Match; }
    /// Searches the lines after or before the last match, or from `start` on if there is none.
    /// Returns false and forgets the last match if no line contains the text.
    bool Find(const String& text, bool down, bool caseSensitive, int start);

private:
    struct Ends {
        int anchor;
        int end;
    };

    std::vector<String> m_Lines;
    std::optional<Ends> m_Selection;
    std::optional<Match> m_Match;
};

}
