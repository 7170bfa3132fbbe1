#pragma once

#include <condition_variable>
#include <memory>

#include <zelk/file.h>
#include <zelk/guarded.h>

namespace plonix {

using namespace zelk;

/// All output of one run, as lines that end with LF. Older output is moved to a temporary file.
///
/// Each reader has its own position, so a slow reader neither delays the writer nor misses a line.
///
/// Thread-safe.
class OutputHistory {
public:
    struct Size {
        uint64 bytes = 0;
        uint64 lines = 0;
    };

    /// Throws a FileException if the temporary file cannot be written.
    void Append(std::string_view lines);
    /// Marks the end of the output.
    void Close();

    bool IsClosed() const { return m_State.Lock()->closed; }
    Size GetSize() const { return m_State.Lock()->size; }
    /// Blocks until there is output at `position`, and returns the next part of it. Returns an empty
    /// string at the end of a closed history.
    std::string Read(uint64 position);

private:
    struct State {
        Size size;
        std::string recent; // the last bytes; the file holds those before them
        std::unique_ptr<File> file;
        bool closed = false;
    };

    Guarded<State> m_State;
    std::condition_variable m_Changed;
};

}
