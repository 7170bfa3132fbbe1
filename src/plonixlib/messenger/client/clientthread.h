#pragma once

#include <zelk/thread.h>

#include "messenger/client/clientstate.h"

namespace plonix {

/// The client messenger's thread, which runs one ClientSession after another. Thread-safe.
class ClientThread : private Thread {
public:
    static ClientThread& Instance();

    void Start();
    /// See Messenger::Stop.
    void Stop(bool sleeping, bool wait, bool restart);
    using Thread::IsRunning;

    ClientState& State() { return m_State; }
    void Report(FILE* file);

private:
    struct Control {
        bool restartRequested = false;
        uint64 sessionsEnded = 0;
    };

    ClientThread() : Thread("_Messenger") {}

    void RequestRestart(bool wait);
    /// Returns whether the session itself calls for another.
    bool RunSession();
    void EndSession(bool reconnect);

    bool Execute() override;
    void Cleanup() override;
    bool OnException(const Exception* e) override;

    ClientState m_State;
    Guarded<Control> m_Control; // taken before the Thread's own lock
    std::condition_variable m_SessionEnded;
};

}
