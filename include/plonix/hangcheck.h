#pragma once

#include <algorithm>
#include <utility>

#include <plonix/clock.h>
#include <zelk/bootclock.h>

namespace plonix {

/// Notices that this process was stopped, or its machine asleep, for so long that another master may
/// have changed its role meanwhile.
///
/// Not thread-safe.
class HangCheck {
public:
    /// A peer waits for "LostClient", but its latest message can be as old as "KeepAlive" when the hang
    /// begins.
    HangCheck(Duration lostClient, Duration keepAlive, BootClock::time_point now = BootClock::now())
        : m_Limit(std::max(lostClient - keepAlive, lostClient / 2)),
          m_LastCall(now)
    {
    }

    /// Whether so much time has passed since the last call. Call this at least once a second.
    [[nodiscard]] bool HasHung(BootClock::time_point now = BootClock::now())
    {
        return now - std::exchange(m_LastCall, now) > m_Limit;
    }

private:
    const Duration m_Limit;
    BootClock::time_point m_LastCall;
};

}
