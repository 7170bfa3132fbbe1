#include <climits>
#include <utility>

#include <zelk/instream.h>
#include <zelk/outstream.h>

namespace zelk {
namespace {

constexpr const char* k_LineEnds = "\r\n";

bool Contains(const char* set, unsigned char c)
{
    return std::string_view(set).find(static_cast<char>(c)) != std::string_view::npos;
}

}

// Writing

int OutStream::PutText(std::string_view text, eolType type)
{
    int written = 0;
    if (type != eolRaw || m_LocalEOL) {
        for (size_t end; (end = text.find('\n')) != text.npos; text.remove_prefix(end + 1)) {
            std::string_view line = text.substr(0, end);
            if (m_LocalEOL && line.ends_with('\r'))
                line.remove_suffix(1);
            written += Write(line.data(), static_cast<int>(line.size()));
            written += PutEOL(type);
        }
    }
    return written + Write(text.data(), static_cast<int>(text.size()));
}

int OutStream::Put(const char* text, eolType type)
{
    return text ? PutText(text, type) : 0;
}

int OutStream::PutLine(const String& text, eolType type)
{
    const int written = PutText(text.c_str(), type);
    return written + PutEOL(type);
}

int OutStream::PutEOL(eolType type)
{
    const std::string_view end = m_LocalEOL || type == eolLF ? "\n" : "\r\n";
    const int written = Write(end.data(), static_cast<int>(end.size()));
    EndLine();
    return written;
}

// Reading

/// Passes the data before the next byte in `set` to `take`, one buffer at a time.
template <class Take>
int InStream::Scan(std::string_view set, int limit, Take take)
{
    FailIfNoBuffer("Scan");
    if (limit < 0)
        limit = INT_MAX;

    int total = 0;
    while (total < limit && !EndOfFile()) {
        const int size = std::min(limit - total, m_BufEnd - m_BufPos);
        const std::string_view part(reinterpret_cast<const char*>(m_Buffer + m_BufPos), size);
        const size_t end = part.find_first_of(set);
        const std::string_view found = part.substr(0, end);
        take(found);
        m_BufPos += static_cast<int>(found.size());
        total += static_cast<int>(found.size());
        if (end != part.npos)
            break;
    }
    return total;
}

int InStream::SkipTo(unsigned char c)
{
    const char set = static_cast<char>(c);
    return Scan({&set, 1}, -1, [](std::string_view) {});
}

int InStream::SkipToOneOf(const char* set)
{
    return Scan(set, -1, [](std::string_view) {});
}

String InStream::UntilOneOf(const char* set, int limit)
{
    std::string text;
    Scan(set, limit, [&](std::string_view part) { text += part; });
    return text;
}

int InStream::UntilOneOf(const char* set, char* buffer, int count)
{
    return Scan(set, std::max(count, 0),
                [&](std::string_view part) { buffer += part.copy(buffer, part.size()); });
}

String InStream::Line(int limit)
{
    String line = UntilOneOf(k_LineEnds, limit);
    SkipEOL();
    return line;
}

int InStream::Line(char* buffer, int count, bool skipEOL)
{
    const int stored = UntilOneOf(k_LineEnds, buffer, count);
    if (skipEOL)
        SkipEOL();
    return stored;
}

int InStream::SkipLine(bool skipEOL)
{
    const int skipped = SkipToOneOf(k_LineEnds);
    if (skipEOL)
        SkipEOL();
    return skipped;
}

int InStream::SkipEOL()
{
    int skipped = 0;
    for (const char end : std::string_view(k_LineEnds)) {
        if (Peek() == end) {
            ++m_BufPos;
            ++skipped;
        }
    }
    return skipped;
}

bool InStream::EndOfLine()
{
    const unsigned char next = Peek();
    return m_EndOfData || Contains(k_LineEnds, next);
}

/// Moves back one byte. Returns false at the start of the input, or at the start of the buffer if
/// the transport cannot seek.
bool InStream::StepBack()
{
    const int64 start = m_TransportPos - m_BufEnd;
    if (m_BufPos == 0 && start > 0) {
        const int count = static_cast<int>(std::min<int64>(start, m_BufSize));
        if (_Transport()->Seek(start - count, FromBegin) < 0)
            return false;
        m_TransportPos = start - count;
        ResetBuffer();
        while (m_BufEnd < count) {
            const int part = DoRead(m_Buffer + m_BufEnd, count - m_BufEnd);
            if (part == 0)
                break;
            m_BufEnd += part;
        }
        m_BufPos = m_BufEnd;
    }
    if (m_BufPos == 0)
        return false;
    --m_BufPos;
    return true;
}

/// Moves back to just after the first byte for which `stop` returns true, or as far as possible.
template <class Stop>
int InStream::ScanBack(Stop stop)
{
    FailIfNoBuffer("ScanBack");
    const int64 from = Position();
    while (StepBack()) {
        if (stop(m_Buffer[m_BufPos])) {
            ++m_BufPos;
            break;
        }
    }
    return static_cast<int>(Position() - from);
}

int InStream::BackLine()
{
    return BackToOneOf(k_LineEnds);
}

int InStream::BackTo(unsigned char c)
{
    bool first = true;
    return ScanBack([&](unsigned char byte) { return !std::exchange(first, false) && byte == c; });
}

int InStream::BackToOneOf(const char* set)
{
    bool passedOther = false;
    return ScanBack([&](unsigned char byte) {
        const bool inSet = Contains(set, byte);
        passedOther |= !inSet;
        return inSet && passedOther;
    });
}

}
