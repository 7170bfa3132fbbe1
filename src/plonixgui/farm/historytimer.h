#pragma once

#include <zelk/time.h>
#include <zelk/uid.h>

namespace plonix {
using namespace zelk;

/// Drops the histories of finished jobs 30 seconds after the last display has released them. For
/// the GUI thread only.
class HistoryTimer {
public:
    HistoryTimer() = delete;

    /// Checks the job at every tick until its history has been dropped.
    static void Add(const UID& job);
    /// The tick, every 250 ms. Drops at most one history.
    static void OnTimer(Time now);
};

}
