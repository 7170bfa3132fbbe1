#pragma once

#include <plonix/handlerlist.h>
#include <zelk/guarded.h>

namespace zelk {
class Process;
}

namespace plonix {

class Job;

/// Tracks the event commands that a unit of work waits for, so that a stop can kill them.
///
/// Thread-safe.
class AwaitedCommands : public Receiver {
public:
    /// The unit must outlive this object.
    explicit AwaitedCommands(Job& unit);
    ~AwaitedCommands() override { DisconnectAll(); }

    /// Kills the running command, and every later one.
    void Cancel();
    bool AnyKilled() const { return m_State.Lock()->killed; }

private:
    struct State {
        Process* process = nullptr; // the lock keeps it alive: its owner has to reset it first
        bool canceled = false;
        bool killed = false;
    };

    void OnStarted(Process& process);
    void OnFinished(Process& process);
    void KillIfCanceled();

    Job& m_Unit;
    Guarded<State> m_State;
};

}
