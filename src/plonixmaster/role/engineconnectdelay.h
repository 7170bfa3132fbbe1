#pragma once

#include <atomic>
#include <chrono>

#include <plonix/handlerlist.h>

namespace plonix {

struct Farm;

/// Keeps a new primary from dispatching until its engines have reported what they are running.
///
/// Used only on the main thread.
class EngineConnectDelay : private Receiver {
public:
    using TimePoint = std::chrono::steady_clock::time_point;

    /// Create it when the data has been loaded, before any engine's message is handled.
    EngineConnectDelay(Farm& farm, TimePoint now);
    ~EngineConnectDelay() override { DisconnectAll(); }

    /// Before it returns true, saves the engines that have not come back as offline.
    [[nodiscard]] bool IsReady(TimePoint now);

private:
    bool MustWait(TimePoint now) const;

    Farm& m_Farm;
    const TimePoint m_GiveUpOnEngines;
    const TimePoint m_Created;
    TimePoint m_NextNotice;
    std::atomic<TimePoint> m_LastConnection = TimePoint::min();
};

}
