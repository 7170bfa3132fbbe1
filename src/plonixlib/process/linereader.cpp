#include "process/linereader.h"

#include <algorithm>
#include <utility>

namespace plonix {

namespace {

/// A pipe's default capacity, and the most to which a program can raise it.
constexpr size_t k_DefaultPipeCapacity = 64 << 10;
constexpr size_t k_MaxPipeCapacity = 1 << 20;

/// A single NUL in the second position is not enough, because ordinary text may contain one too.
bool IsWideText(const std::string& bytes)
{
    return bytes.size() >= 2 && bytes[1] == '\0'
        && static_cast<size_t>(std::ranges::count(bytes, '\0')) * 3 >= bytes.size();
}

std::string ToNarrowText(std::string bytes)
{
    if (IsWideText(bytes)) {
        size_t length = 0;
        for (size_t i = 0; i < bytes.size(); i += 2)
            bytes[length++] = bytes[i];
        bytes.resize(length);
    }
    if (bytes.find('\0') != bytes.npos)
        std::erase(bytes, '\0');
    return bytes;
}

}

LineReader::LineReader(Pipe& output, Pipe& error)
    : m_Sources{Source{output, "--- switching to standard output stream ---"},
                Source{error, "--- switching to standard error stream ---"}},
      m_Buffer(k_DefaultPipeCapacity)
{
}

vector<OutputLine> LineReader::Read(Clock::time_point now)
{
    for (Source& source : m_Sources) {
        if (ReadFrom(source) > 0)
            source.lastData = now;
        else if (!source.pipe.IsUsable())
            EndStream(source);
        else if (!source.unfinished.empty() && now >= source.lastData + k_LongestPause)
            source.returned += Flush(source).text;
    }
    return std::exchange(m_Lines, {});
}

std::optional<LineReader::Clock::time_point> LineReader::Deadline() const
{
    std::optional<Clock::time_point> earliest;
    for (const Source& source : m_Sources) {
        const Clock::time_point deadline = source.lastData + k_LongestPause;
        if (!source.unfinished.empty() && (!earliest || deadline < *earliest))
            earliest = deadline;
    }
    return earliest;
}

vector<OutputLine> LineReader::ReadRest()
{
    for (Source& source : m_Sources) {
        for (size_t total = 0, count = 1; count > 0 && total < k_MaxPipeCapacity; total += count)
            count = ReadFrom(source);
        EndStream(source);
    }
    return std::exchange(m_Lines, {});
}

size_t LineReader::ReadFrom(Source& source)
{
    if (!source.pipe.Poll(0))
        return 0;
    const size_t count = source.pipe.Read(m_Buffer.data(), static_cast<int>(m_Buffer.size()));
    Split(source, {reinterpret_cast<const char*>(m_Buffer.data()), count});
    return count;
}

void LineReader::Split(Source& source, std::string_view bytes)
{
    for (;;) {
        const auto end = std::ranges::find_if(bytes, [](char c) { return c == '\n' || c == '\r'; });
        Extend(source, {bytes.begin(), end});
        if (end == bytes.end())
            return;

        if (!source.afterCR)
            EndLine(source);
        source.afterCR = *end == '\r';
        bytes = {end + 1, bytes.end()};
    }
}

void LineReader::Extend(Source& source, std::string_view bytes)
{
    while (!bytes.empty()) {
        const size_t length = source.returned.Length() + source.unfinished.size();
        if (length >= k_MaxLineLength) {
            EndLine(source);
            continue;
        }

        // In 16-bit text, a NUL follows each CR and LF.
        if (source.unfinished.empty() && bytes.front() == '\0') {
            bytes.remove_prefix(1);
            continue;
        }

        const std::string_view part = bytes.substr(0, k_MaxLineLength - length);
        source.unfinished += part;
        source.afterCR = false;
        bytes.remove_prefix(part.size());
    }
}

void LineReader::EndLine(Source& source)
{
    OutputLine& line = Flush(source);
    line.endsLine = true;
    if (!source.returned.Empty())
        line.allParts = std::exchange(source.returned, {}) + line.text;
}

void LineReader::EndStream(Source& source)
{
    if (!source.unfinished.empty() || !source.returned.Empty())
        EndLine(source);
}

OutputLine& LineReader::Flush(Source& source)
{
    if (std::exchange(m_LastSource, &source) != &source)
        m_Lines.push_back({source.marker, /*isMarker=*/true});
    return m_Lines.emplace_back(OutputLine{ToNarrowText(std::exchange(source.unfinished, {}))});
}

}
