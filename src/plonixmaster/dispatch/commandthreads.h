#pragma once

#include <functional>
#include <future>
#include <optional>

#include <plonix/clock.h>
#include <zelk/uid.h>

namespace plonix {

using namespace zelk;

/// Runs what waits for the event commands of jobs, so that a command that hangs delays only its own
/// job. Destroying the object waits for the end of all tasks.
///
/// Not thread-safe.
class CommandThreads {
public:
    /// Runs the task on a thread of its own, and returns its result if it ends before `deadline`. The
    /// job must have no other task. The task must not throw.
    std::optional<bool> Run(const UID& job, std::function<bool()> task, TimePoint deadline);
    bool IsRunning(const UID& job) const;
    /// Releases what the ended tasks have captured.
    void ForgetEnded();

private:
    map<UID, std::future<bool>> m_Results;
};

}
