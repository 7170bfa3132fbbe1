#pragma once

#include <sys/resource.h>

#include <zelk/types.h>

namespace zelk {

// A session is identified by its leader's process ID, which can be reused once the leader has been
// reaped.

/// Kills every process of a session, even those that keep forking. Returns false if any are still
/// running after `seconds`.
bool KillSession(int session, float seconds);

/// Accumulates the resource usage of a session. An exited process is included if its parent reaped
/// it or an earlier sample saw it. Not thread-safe.
class SessionUsage {
public:
    /// Where Sample gets the list of the session's processes. Their figures are always current.
    enum class Scan {
        Shared, // a scan of /proc that is at most half a second old, so new processes count late
        Fresh
    };

    void Sample(int session, Scan scan);
    /// Adds the final figures that the kernel reported for the reaped leader.
    void Finish(const rusage& leader);

    /// In milliseconds.
    int64 ProcessorTime() const { return m_ProcessorTime; }
    /// In kilobytes.
    int64 PeakMemory() const { return m_PeakMemory; }

private:
    void AddProcessorTime(int64 total);

    int64 m_ProcessorTime = 0;
    int64 m_LastTotal = 0;
    int64 m_PeakMemory = 0;
};

}
