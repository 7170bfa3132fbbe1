#include <zelk/tokenizer.h>

#include <zelk/exception.h>

namespace zelk {

StringTokenizer::StringTokenizer(const String& text, char delimiter, bool include, char quote,
                                 char escape)
    : m_Length(text.Length())
{
    const std::string_view source = text;
    Split(source, 1, include, {{quote, quote}}, escape,
          [&](size_t i) { return source[i] == delimiter; });
}

StringTokenizer::StringTokenizer(const String& text, const String& delimiter, bool include,
                                 char quote, char escape)
    : m_Length(text.Length())
{
    const std::string_view source = text;
    if (delimiter.Empty()) {
        for (size_t i = 0; i < source.size(); i++)
            AddChunk(source, i, i + 1);
        return;
    }
    Split(source, delimiter.Length(), include, {{quote, quote}}, escape,
          [&](size_t i) { return source.substr(i).starts_with(delimiter); });
}

StringTokenizer::StringTokenizer(const String& text, const AnyOf& delimiters, bool include,
                                 char quote, char escape)
    : m_Length(text.Length())
{
    const std::string_view source = text;
    Split(source, 1, include, {{quote, quote}}, escape,
          [&](size_t i) { return delimiters.characters.Find(source[i]) >= 0; });
}

StringTokenizer::StringTokenizer(const String& text, char delimiter, const vector<Quotes>& quotes,
                                 char escape)
    : m_Length(text.Length())
{
    const std::string_view source = text;
    Split(source, 1, false, quotes, escape, [&](size_t i) { return source[i] == delimiter; });
}

template <class IsDelimiter>
void StringTokenizer::Split(std::string_view source, size_t delimiterLength, bool include,
                            const vector<Quotes>& quotes, char escape, IsDelimiter isDelimiter)
{
    std::string closing; // stack of the closing characters of open quotes
    bool escaped = false;
    size_t begin = 0;
    for (size_t i = 0; i < source.size(); i++) {
        const char c = source[i];
        if (c == escape) {
            escaped = !escaped;
        } else if (escaped) {
            escaped = false;
        } else if (!closing.empty() && c == closing.back()) {
            closing.pop_back();
        } else if (closing.empty() && isDelimiter(i)) {
            AddChunk(source, begin, include ? i + delimiterLength : i);
            begin = i + delimiterLength;
            i = begin - 1;
        } else {
            for (const Quotes& pair : quotes) {
                if (c == pair.open) {
                    closing += pair.close;
                    break;
                }
            }
        }
    }
    if (begin < source.size())
        AddChunk(source, begin, source.size());
}

void StringTokenizer::AddChunk(std::string_view source, size_t begin, size_t end)
{
    m_Chunks.push_back({source.substr(begin, end - begin), static_cast<int>(begin)});
}

String& StringTokenizer::GetNext()
{
    if (!HasMore())
        Exception::Throw("StringTokenizer", "GetNext", Err::OutOfRange,
                         "No more strings to return");
    return m_Chunks[m_Next++].text;
}

bool StringTokenizer::GetNext(String& out)
{
    if (!HasMore())
        return false;
    out = GetNext();
    return true;
}

int StringTokenizer::CurrentPos() const
{
    return HasMore() ? m_Chunks[m_Next].pos : m_Length;
}

const String& StringTokenizer::GetChunk(size_t i) const
{
    return i < m_Chunks.size() ? m_Chunks[i].text : String::Null;
}

vector<String> StringTokenizer::GetAll() const
{
    vector<String> all;
    all.reserve(m_Chunks.size());
    for (const Chunk& chunk : m_Chunks)
        all.push_back(chunk.text);
    return all;
}

}
