#pragma once

#include <zelk/string.h>

namespace zelk {

/// Splits a text at a delimiter and hands out the pieces.
///
/// A delimiter between quotes, or after the escape character, doesn't split. Quote and escape
/// characters stay in the pieces. Two delimiters in a row give an empty piece; one at the very
/// end gives none. `include` leaves each delimiter at the end of its piece.
class StringTokenizer {
public:
    /// A pair of quote characters that may enclose others.
    struct Quotes {
        char open;
        char close;
    };

    /// Splits at each of several characters.
    struct AnyOf {
        String characters;
    };

    StringTokenizer(const String& text, char delimiter, bool include = false, char quote = '"',
                    char escape = '\\');
    /// An empty delimiter splits the text into its bytes.
    StringTokenizer(const String& text, const String& delimiter, bool include = false,
                    char quote = '"', char escape = '\\');
    StringTokenizer(const String& text, const AnyOf& delimiters, bool include = false,
                    char quote = '"', char escape = '\\');
    StringTokenizer(const String& text, char delimiter, const vector<Quotes>& quotes,
                    char escape = '\\');

    size_t Count() const { return m_Chunks.size(); }
    bool HasMore() const { return m_Next < m_Chunks.size(); }

    /// Throws an Exception when there is no further piece.
    String& GetNext();
    /// False when there is no further piece; `out` is then left as it was.
    bool GetNext(String& out);

    /// Where the next piece begins in the text; the text's length after the last one.
    int CurrentPos() const;

    /// String::Null for an index out of range. Doesn't move on.
    const String& GetChunk(size_t i) const;
    /// All pieces, those handed out already included.
    vector<String> GetAll() const;

private:
    struct Chunk {
        String text;
        int pos;
    };

    template <class IsDelimiter>
    void Split(std::string_view source, size_t delimiterLength, bool include,
               const vector<Quotes>& quotes, char escape, IsDelimiter isDelimiter);
    void AddChunk(std::string_view source, size_t begin, size_t end);

    vector<Chunk> m_Chunks;
    size_t m_Next = 0;
    int m_Length = 0;
};

}
