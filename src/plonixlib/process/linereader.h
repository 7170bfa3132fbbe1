#pragma once

#include <array>
#include <chrono>
#include <optional>

#include <zelk/pipe.h>

namespace plonix {

using namespace zelk;

/// A line of output, or a part of a line that the program has not finished in time.
struct OutputLine {
    String text; // without CR, LF and NUL
    bool isMarker = false; // announces the stream of the following lines; not from the program
    bool endsLine = false;
    String allParts = {}; // the whole line, if it was returned in parts and this is the last one

    const String& WholeLine() const { return allParts.Empty() ? text : allParts; }
};

/// Splits a program's standard output and standard error into lines. Never blocks.
///
/// LF, a lone CR and any number of CRs followed by LF each end one line. So does the end of the
/// stream, and reaching `k_MaxLineLength`. After a pause, the beginning of an unfinished line is
/// returned, and later its rest. 16-bit text is reduced to its low bytes.
///
/// Not thread-safe.
class LineReader {
public:
    using Clock = std::chrono::steady_clock;

    static constexpr size_t k_MaxLineLength = 1 << 20;
    static constexpr std::chrono::milliseconds k_LongestPause{100};

    /// The pipes must outlive the reader.
    LineReader(Pipe& output, Pipe& error);

    /// Reads once from each pipe that has data, and returns what is due at `now`.
    vector<OutputLine> Read(Clock::time_point now);
    /// The time at which Read returns unfinished text, if there is any and no more data arrives.
    std::optional<Clock::time_point> Deadline() const;
    /// Returns all that the pipes hold, without waiting for their end. Call it once the program has
    /// exited: descendants may keep the pipes open and continue to write.
    vector<OutputLine> ReadRest();

private:
    struct Source {
        Pipe& pipe;
        const char* marker;
        std::string unfinished = {}; // not yet returned
        String returned = {}; // the earlier text of the same line
        Clock::time_point lastData = {};
        bool afterCR = false;
    };

    /// Returns the number of bytes read.
    size_t ReadFrom(Source& source);
    void Split(Source& source, std::string_view bytes);
    void Extend(Source& source, std::string_view bytes);
    void EndLine(Source& source);
    /// Ends a line without a line break.
    void EndStream(Source& source);
    /// Adds the unfinished text to the lines that will be returned.
    OutputLine& Flush(Source& source);

    std::array<Source, 2> m_Sources;
    const Source* m_LastSource = nullptr;
    vector<unsigned char> m_Buffer;
    vector<OutputLine> m_Lines; // not yet returned
};

}
