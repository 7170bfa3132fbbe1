#pragma once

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
    explicit HangCheck(Duration lostClient, BootClock::time_point now = BootClock::now())
        : m_Limit(lostClient / 2),
          m_LastCall(now)
    {
    }

    /// Whether more than half of "LostClient" has passed since the last call. Peers that are silent
    /// for all of it count as lost, but the last message may be older than the hang. Call this at
    /// least once a second.
    [[nodiscard]] bool HasHung(BootClock::time_point now = BootClock::now())
    {
        return now - std::exchange(m_LastCall, now) > m_Limit;
    }

private:
    const Duration m_Limit;
    BootClock::time_point m_LastCall;
};

}
