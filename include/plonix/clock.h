#pragma once

#include <chrono>

#include <zelk/time.h>
#include <zelk/timeout.h>

namespace plonix {
using namespace zelk;

// Time that passes is measured with the steady clock, which no correction of the date changes.
using SteadyClock = std::chrono::steady_clock;
using TimePoint = SteadyClock::time_point;
using Duration = SteadyClock::duration;

/// One moment on both clocks, for code that measures time and also shows, stores or compares dates.
struct Moment {
    static Moment Now() { return {Time::CurrentTime(), SteadyClock::now()}; }

    friend Moment operator+(const Moment& moment, Duration delay)
    {
        return {moment.date + delay, moment.steady + delay};
    }
    Moment& operator+=(Duration delay) { return *this = *this + delay; }

    Time date;
    TimePoint steady;
};

/// Converts by the present date.
inline Time ToDate(TimePoint point)
{
    return Time::CurrentTime() + (point - SteadyClock::now());
}

/// The local date and time for logs and reports; "Never" for TimePoint::min().
inline String FormatTimePoint(TimePoint point)
{
    return (point == TimePoint::min() ? Time() : ToDate(point)).Format();
}

}
