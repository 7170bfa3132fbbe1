#pragma once

#include <chrono>

#include <zelk/time.h>
#include <zelk/timeout.h>

namespace plonix {
using namespace zelk;

using SteadyClock = std::chrono::steady_clock;
using TimePoint = SteadyClock::time_point;
using Duration = SteadyClock::duration;

/// The local date and time for logs and reports; "Never" for TimePoint::min().
inline String FormatTimePoint(TimePoint point)
{
    if (point == TimePoint::min())
        return Time().Format();
    return (Time::CurrentTime() + (point - SteadyClock::now())).Format();
}

}
