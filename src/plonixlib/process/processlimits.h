#pragma once

#include <chrono>
#include <optional>

#include <plonix/job.h>

namespace plonix {

/// A line that a program is expected to print, such as its startup message.
class ExpectedMessage {
public:
    /// `label` starts the debug line for a mismatch.
    explicit ExpectedMessage(const char* label) : m_Label(label) {}

    /// `type` is a value of "StartupMessageType".
    void Set(const String& message, const String& type);
    /// An empty message and a malformed regular expression match nothing.
    bool Matches(const String& line) const;

private:
    bool Compare(const String& line) const;

    const char* m_Label;
    String m_Message;
    String m_Type;
    bool m_Usable = false;
};

/// Decides when a running program has broken one of its unit's limits: the startup message, the
/// time after the success message, idleness and startup memory.
///
/// Not thread-safe.
class ProcessLimits {
public:
    using Clock = std::chrono::steady_clock;

    /// Summed over the process tree.
    struct Usage {
        Time processorTime;
        unsigned int peakMegabytes = 0;
    };

    struct Violation {
        int status;
        String reason;
    };

    ProcessLimits(Job& unit, Clock::time_point start);

    /// Looks for the startup and success messages, and reports each as a note.
    void OnLine(const String& line, Clock::time_point now);
    /// Also takes in changes to the unit's settings, so that OnLine need not look them up.
    std::optional<Violation> Check(const Usage& usage, Clock::time_point now);

    bool SuccessSeen() const { return m_SuccessTime.has_value(); }

private:
    void ReadMessages();
    std::optional<Violation> CheckStartupMessage(Clock::time_point now) const;
    std::optional<Violation> CheckSuccessMessage(Clock::time_point now) const;
    std::optional<Violation> CheckIdleTimeout(Time processorTime, Clock::time_point now);
    std::optional<Violation> CheckStartupMemory(unsigned int peak, Clock::time_point now) const;

    Job& m_Unit;
    const Clock::time_point m_Start;

    ExpectedMessage m_Startup{"startup"};
    bool m_StartupSeen = false;
    ExpectedMessage m_Success{"Success"};
    std::optional<Clock::time_point> m_SuccessTime;

    Time m_LastProcessorTime;
    std::optional<Clock::time_point> m_IdleSince; // empty until the program has used the CPU
    uint64 m_IdleChecks = 0;
};

}
