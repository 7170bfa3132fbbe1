#pragma once

#include <chrono>

#include <plonix/job.h>
#include <zelk/file.h>

namespace plonix {

/// The file in which the output of one run of a unit is saved.
///
/// A failure is logged and never affects the unit. Not thread-safe.
class CapturedOutput {
public:
    using Clock = std::chrono::steady_clock;

    /// Creates a new file that starts with the title, shares it, and reports it to the master.
    CapturedOutput(Job& unit, const String& title);

    /// Appends lines that each end with LF. Stops saving for good after three failed attempts.
    void Append(std::string_view lines, Clock::time_point now);
    /// Closes the file after 15 seconds without output. Append opens it again.
    void CloseIfIdle(Clock::time_point now);

private:
    void Create(const String& title);
    void Publish();
    bool TryAppend(const String& text);

    Job& m_Unit;
    Path m_Path;
    File m_File;
    Clock::time_point m_LastWrite;
    bool m_Saving = true;
};

}
