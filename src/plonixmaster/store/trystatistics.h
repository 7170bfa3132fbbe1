#pragma once

#include <plonix/frameset.h>
#include <zelk/time.h>

namespace plonix {

using namespace zelk;

class JobHistory;

/// How long the ended tries of a job have run. The statistics of a JobHistory count canceled tries
/// too, and change with the clock.
///
/// Not thread-safe.
class TryStatistics {
public:
    TryStatistics() = default;
    /// Takes the recorded times, which depend on corrections of the clock.
    explicit TryStatistics(const JobHistory& history);

    /// Adds a try that ended with this status. Ignores all others.
    void Add(const String& unitName, int status, Time runTime);

    /// Of the tries that completed their unit; zero if there are none.
    Time Average() const;
    /// The same, but longer in proportion for a unit with more frames than these had on average.
    Time Average(const String& unitName) const;
    /// The longest try of this unit that was stopped for its time, or zero. The frames of a stopped
    /// unit can return in other packets, so the tries of all units that share frames with this one
    /// count. So do those of all units that were stopped since one has completed: they can be the first
    /// of many that need more time.
    Time LongestStop(const String& unitName) const;

private:
    struct Stop {
        FrameRange frames;
        Time longest;
    };

    Time m_Total; // of the tries that completed their unit
    int64 m_Complete = 0;
    int64 m_Frames = 0; // of the completed units
    map<String, Stop> m_Stops; // by unit
    Time m_LongestRecentStop; // since a unit last completed
};

}
