#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>

#include "system/session.h"
#include "system/spawn.h"

namespace zelk {

/// A process, and what is known of it. Any thread may use it at any time.
class ChildProcess {
public:
    /// Starts a child. Once it has ended it is waited for, also when nobody asks for it. Throws a
    /// std::system_error.
    static std::shared_ptr<ChildProcess> Start(const SpawnPlan& plan);

    /// A process that somebody else started. There may be none of that ID.
    explicit ChildProcess(int id);
    explicit ChildProcess(SpawnedProcess child);

    int ID() const { return m_ID; }
    /// A descriptor that becomes readable when the process exits.
    int ExitDescriptor() const { return m_Handle.Get(); }
    bool IsRunning() const;
    void WaitFor();
    /// Ends a child with its session, another process by itself. Returns 0 or the system's error.
    int Kill();
    /// After the end; empty when nobody can tell.
    std::optional<int> Result();
    /// Nothing for a process that somebody else started.
    SessionUsage Usage();

private:
    class Reaper;

    void Collect();

    const int m_ID;
    const _AutoHandle m_Handle; // empty when there is no process
    std::atomic<bool> m_GivenUp = false; // killed, but it hangs in the system

    // Held also while somebody goes through the session: nobody waits for the child meanwhile.
    std::mutex m_Lock;
    bool m_OwnsSession; // until the child was waited for, its ID is its session's
    std::optional<int> m_Result;
    SessionUsage m_Usage;
    std::unique_ptr<Lifeline> m_Lifeline; // released when the child is reaped
};

}
