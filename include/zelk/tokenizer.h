#pragma once

#include <zelk/string.h>

namespace zelk {

/// Splits a string into tokens at a delimiter.
///
/// A delimiter inside quotes or after the escape character does not split. Quote and escape
/// characters remain in the tokens. Consecutive delimiters produce an empty token; a trailing
/// delimiter does not. With `include`, each token ends with its delimiter.
///
/// Not thread-safe.
class StringTokenizer {
public:
    /// An opening and a closing quote character. Pairs can nest.
    struct Quotes {
        char open;
        char close;
    };

    /// A set of characters, each of which is a delimiter.
    struct AnyOf {
        String characters;
    };

    StringTokenizer(const String& text, char delimiter, bool include = false, char quote = '"',
                    char escape = '\\');
    /// An empty delimiter makes each byte a token.
    StringTokenizer(const String& text, const String& delimiter, bool include = false,
                    char quote = '"', char escape = '\\');
    StringTokenizer(const String& text, const AnyOf& delimiters, bool include = false,
                    char quote = '"', char escape = '\\');
    StringTokenizer(const String& text, char delimiter, const vector<Quotes>& quotes,
                    char escape = '\\');

    size_t Count() const { return m_Chunks.size(); }
    bool HasMore() const { return m_Next < m_Chunks.size(); }

    /// Throws an Exception if no token is left.
    String& GetNext();
    /// Returns false, and leaves `out` unchanged, if no token is left.
    bool GetNext(String& out);

    /// Returns the offset of the next token, or the length of the string if none is left.
    int CurrentPos() const;

    /// Does not advance. Returns String::Null if the index is out of range.
    const String& GetChunk(size_t i) const;
    /// Returns all tokens, including those that GetNext has already returned.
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
