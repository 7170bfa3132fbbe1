#pragma once

#include <plonix/clock.h>
#include <zelk/time.h>
#include <zelk/uid.h>

namespace plonix {

using namespace zelk;

class JobHistory;

/// What the ended tries of a job tell about its other units. The statistics of a JobHistory cannot,
/// because they count a canceled try as finished.
///
/// Not thread-safe.
struct TryStatistics {
    TryStatistics() = default;
    /// Takes the recorded times, which depend on corrections of the clock. They do not tell how
    /// the tries followed each other.
    explicit TryStatistics(const JobHistory& history);

    /// Adds a try that ended with this status. Ignores all others.
    void Add(const String& unitName, int status, Time runTime);

    /// The longest try of this unit that was stopped for its time, or zero. The frames of a stopped
    /// unit can return in other packets, so each unit that shares frames with it counts as the same.
    Time LongestStop(const String& unitName) const;
    /// How many times more frames the unit has than any that is complete, or 1 if it has no more.
    double RelativeLength(const String& unitName) const;

    Time longest; ///< Of the tries that completed their unit; zero if there are none.
    int64 mostFrames = 1; ///< Of the complete units, if the job is a sequence.
    map<String, Time> timedOut; ///< The longest try of each unit that was stopped for its time.
    /// The longest retry that was stopped since a unit last completed. Its frames now come last.
    Time deferredStop;
    TimePoint latestRetry; ///< When the latest try that completed one of these units began.
};

}
