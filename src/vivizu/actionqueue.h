#pragma once

#include <atomic>
#include <functional>

#include <zelk/queuethread.h>

namespace zelk {
class Process;
}

namespace plonix {
using namespace zelk;

/// Carries out the actions of rules on a thread of its own, in the order in which the rules fired. A
/// command that never ends, or a file server that does not answer, delays later actions only.
///
/// Thread-safe.
class ActionQueue {
public:
    /// The program's queue. It is never destroyed, because an action may outlast the program.
    static ActionQueue& Instance();

    /// An exception from the action is logged.
    void Add(std::function<void()> action) { m_Thread.Push(std::move(action)); }

    /// For actions: returns when the process has ended, or when the program is closing.
    void WaitForEnd(Process& process) const;
    /// Actions should not start programs any more if this is true.
    bool IsClosing() const { return m_Closing; }

    /// Completes the queued actions, but gives up after `timeout`.
    void Close(Timeout timeout);

private:
    TQueueThread<std::function<void()>> m_Thread{"Actions"};
    std::atomic<bool> m_Closing = false;
};

}
