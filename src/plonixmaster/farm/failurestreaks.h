#pragma once

#include <map>
#include <unordered_map>
#include <utility>

#include <plonix/clock.h>
#include <zelk/adaptivemutex.h>
#include <zelk/guarded.h>
#include <zelk/uid.h>

namespace plonix {

using namespace zelk;

class Job;

/// Limits that are not above 0 mean none.
constexpr bool HasReachedLimit(uint64 failures, int64 limit)
{
    return limit > 0 && std::cmp_greater_equal(failures, limit);
}

/// Counts the failures of jobs and engines since their last complete units, for the limits of the
/// dispatcher.
///
/// Units that fail together count as one failure: all that were sent before the first of them failed.
/// An engine's failures count against it only once another engine has completed a unit of the same job
/// that it began later. All failures before that beginning count as one, as they can be one outage.
///
/// Nothing is stored. Thread-safe; its lock is a leaf.
class FailureStreaks {
public:
    struct OfJob {
        uint64 failures = 0;
        /// After five failed units, a job gets one engine at a time, so that a short outage does not
        /// take all jobs to their limit. That ends once a unit has run twice as long as the one that
        /// failed last.
        TimePoint nextTry = TimePoint::min();
    };

    struct OfEngine {
        uint64 onJob = 0;
        uint64 jobsOfProduct = 0; ///< On which the engine has failed.
        /// An engine that has failed on the job waits twice as long, so that others come first.
        TimePoint nextTry = TimePoint::min();
    };

    OfJob Find(const UID& job) const;
    OfEngine Find(const UID& engine, const UID& type, const UID& job) const;
    bool GetsOneEngineAtATime(const UID& job, TimePoint now) const;

    void UnitSent(const UID& job, TimePoint now);
    void UnitFailed(const Job& unit, const UID& engine, TimePoint sent, TimePoint now);
    void UnitCompleted(const Job& unit, const UID& engine, TimePoint sent, TimePoint now);

    void ResetEngine(const UID& engine);
    void ResetJob(const UID& job);
    void Clear();

private:
    struct EngineOnJob {
        vector<TimePoint> failures; // the first of each group of units that failed together
        size_t counted = 0; // of these, from the oldest on; the others can still be the job's fault
    };

    struct JobRecord {
        TimePoint NextTry(int factor) const;

        uint64 failures = 0;
        uint64 failedUnits = 0; // of those that a crash has cost, only one
        TimePoint first;
        TimePoint latest; // the first of the units that failed together
        TimePoint latestTry; // begun or failed
        Duration latestRunTime{}; // of the unit that failed last
        TimePoint endOfPauses = TimePoint::max(); // once a unit sent since has run twice that
        map<UID, EngineOnJob> engines; // without those that have completed a unit since
    };

    struct EngineRecord {
        set<UID> jobs;
        TimePoint latest; // when a job was added
    };

    struct Records {
        std::unordered_map<UID, JobRecord> jobs;
        map<std::pair<UID, UID>, EngineRecord> engines; // by engine and product
    };

    Guarded<Records, AdaptiveMutex> m_Records;
};

}
