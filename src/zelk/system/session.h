#pragma once

#include <sys/resource.h>

#include <zelk/types.h>

namespace zelk {

// A session is named by the ID of the process that leads it. That ID can become another's once the
// leader has ended and was waited for.

/// Ends every process of a session, whatever they do about it. False when some still run after
/// `seconds`.
bool KillSession(int session, float seconds);

/// What the processes of a session use, and what those used that have ended, as far as their
/// parents or a count before can tell.
class SessionUsage {
public:
    /// Where Count gets the list of the session's processes. Their figures are always current.
    enum class Scan {
        Shared, // a scan of /proc that is at most half a second old, so new processes count late
        Fresh
    };

    void Count(int session, Scan scan);
    /// With what the system tells of the leader after its end.
    void Finish(const rusage& leader);

    /// In milliseconds.
    int64 ProcessorTime() const { return m_ProcessorTime; }
    /// In kilobytes.
    int64 PeakMemory() const { return m_PeakMemory; }

private:
    void AddProcessorTime(int64 told);

    int64 m_ProcessorTime = 0;
    int64 m_LastTold = 0;
    int64 m_PeakMemory = 0;
};

}
