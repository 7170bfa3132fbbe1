#pragma once

#include <atomic>
#include <chrono>

#include <zelk/autohandle.h>
#include <zelk/exception.h>

namespace zelk {

/// Prints the global log to standard error, if the program is asked to.
class LogDisplay {
public:
    static LogDisplay& Get();

    /// Prints lines up to this level from now on. Call it at most once.
    void Start(LogLevel level);
    bool Shows(LogLevel level) const { return level <= m_Level; }

    /// Drops lines if the reader has stalled, or is too slow. Otherwise it could stop the program, or
    /// keep it from ending. Not thread-safe.
    void Print(String lines);

private:
    _AutoHandle m_Output;
    std::atomic<LogLevel> m_Level = LogLevel::Nothing;
    std::chrono::steady_clock::time_point m_NextWait; // for the reader, after it has stalled
    bool m_LineIsCut = false;
};

}
