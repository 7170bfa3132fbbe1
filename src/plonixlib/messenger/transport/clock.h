#pragma once

#include <algorithm>
#include <chrono>

#include <zelk/time.h>
#include <zelk/timeout.h>

namespace plonix {
using namespace zelk;

using SteadyClock = std::chrono::steady_clock;
using TimePoint = SteadyClock::time_point;
using Duration = SteadyClock::duration;

/// Converts a configured number of seconds. Negative numbers and NaN count as zero.
inline Duration FromSeconds(float seconds)
{
    return Timeout(std::max(0.0f, seconds)).Duration();
}

/// The local date and time for logs and reports; "Never" for TimePoint::min().
inline String FormatTimePoint(TimePoint point)
{
    if (point == TimePoint::min())
        return Time().Format();
    return (Time::CurrentTime() + (point - SteadyClock::now())).Format();
}

}
