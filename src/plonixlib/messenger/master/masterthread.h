#pragma once

#include <plonix/hangcheck.h>
#include <zelk/thread.h>

#include "messenger/master/clienthub.h"
#include "messenger/master/masterlistener.h"

namespace plonix {

/// The master messenger's thread: receives frames, retries refused sends and looks for lost
/// clients. The public members are thread-safe.
class MasterThread : private Thread {
public:
    static MasterThread& Instance();

    using Thread::IsRunning;
    using Thread::Start;
    /// Waits for the thread, unless it is the caller.
    void Stop();

    ClientHub& Hub() { return m_Hub; }
    void Report(FILE* file) const;

private:
    MasterThread() : Thread("MasterMessenger") {}

    bool Startup() override;
    bool Execute() override;
    void Cleanup() override;
    bool OnException(const Exception* e) override;

    void Listen();
    void Pump();
    void ReadFrames();
    void CheckForLostClients(TimePoint now);
    /// Whether this process has hung for so long that a mirror may have taken over.
    bool MayBeReplaced();

    Waker m_Waker;
    ClientHub m_Hub{m_Waker};
    std::atomic<bool> m_Listening = false;

    // Used only by the thread.
    std::optional<Waker::Listener> m_Wakeups;
    std::optional<MasterListener> m_Listener;
    std::optional<HangCheck> m_HangCheck;
    bool m_MayBeReplaced = false;
    std::optional<TimePoint> m_NextRetry;
    TimePoint m_LastCheck;
};

}
