#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>

#include "system/session.h"
#include "system/spawn.h"

namespace zelk {

/// A handle to a process, with its result and resource usage. Thread-safe.
class ChildProcess {
public:
    /// Starts a child, which is reaped when it exits even if the caller never waits for it. Throws
    /// a std::system_error.
    static std::shared_ptr<ChildProcess> Start(const SpawnPlan& plan);

    /// Attaches to a process that we did not start. It need not exist.
    explicit ChildProcess(int id);
    explicit ChildProcess(SpawnedProcess child);

    int ID() const { return m_ID; }
    /// A descriptor that becomes readable when the process exits.
    int ExitDescriptor() const { return m_Handle.Get(); }
    bool IsRunning() const;
    void WaitFor();
    /// Kills a child's whole session, or only the process if it is attached. Returns 0 or an errno
    /// value.
    int Kill();
    /// Empty while the process runs, and for an attached process that we did not kill.
    std::optional<int> Result();
    /// All zero for an attached process.
    SessionUsage Usage();

private:
    class Reaper;

    void ReapIfExited();

    const int m_ID;
    const _AutoHandle m_Handle; // a pidfd; invalid if the process does not exist
    std::atomic<bool> m_KillTimedOut = false; // killed, but stuck in the kernel

    // Guards the members below. Also held while the session is scanned, so that the child is not
    // reaped and its ID cannot be reused during the scan.
    std::mutex m_Lock;
    bool m_OwnsSession; // true until the child is reaped
    std::optional<int> m_Result;
    SessionUsage m_Usage;
    std::unique_ptr<Lifeline> m_Lifeline; // released when the child is reaped
};

}
