#pragma once

#include <map>
#include <unordered_map>

#include <plonix/clock.h>
#include <zelk/adaptivemutex.h>
#include <zelk/guarded.h>
#include <zelk/uid.h>

namespace plonix {

using namespace zelk;

class Job;

/// Decides when an engine gets work after failures.
///
/// What has only failed since its last complete unit gets single tries, with pauses as long as it has
/// been failing. That holds for
/// - a job, once its failures in a row have reached "MaxTotalJobFailures";
/// - an engine on one job, once they have reached "MaxJobFailures";
/// - an engine on a product, once they have reached "MaxTypeFailures". Only those count after which
///   others have completed units of the same job.
///
/// Before that, either the engine or the job can be at fault. So an engine whose latest unit of the
/// product has failed waits in the same way, but at most a minute, for each job whose latest two units
/// have failed. It waits twice as long if it has failed on this job too, or if the job has reached its
/// limit, so that others come first.
///
/// Nothing is stored. Thread-safe; its lock is a leaf.
class FailureBackoff {
public:
    /// The numbers of failures after which the pauses begin. Those that are not above 0 mean never.
    struct Limits {
        unsigned int ofAll = 25; ///< Of all engines on one job.
        int ofJob = 5; ///< Of one engine on one job.
        /// Of one engine on one product. If never, there are no pauses before the limits either.
        int ofProduct = 5;
    };

    /// When an engine may get work of a product at all, and of one of its jobs.
    struct NextTry {
        TimePoint ofProduct = TimePoint::min();
        TimePoint ofJob = TimePoint::min();
    };

    /// For any engine.
    TimePoint GetNextTry(const UID& job, unsigned int limit) const;
    NextTry GetNextTry(const UID& engine, const UID& type, const UID& job,
                       const Limits& limits) const;

    // Because an outage can put all engines in doubt, a search asks once for each of them, and once for
    // each job, before it asks about both.

    /// The products of which the engine's latest unit has failed.
    set<UID> ProductsInDoubt(const UID& engine, const Limits& limits) const;
    /// When the first engine in doubt may get the job.
    TimePoint GetNextTryInDoubt(const UID& job) const;

    void UnitSent(const Job& job, const UID& engine, TimePoint now);
    void UnitFailed(const Job& unit, const UID& engine, TimePoint now);
    /// `sent` is when the engine got the unit. Returns false if the loss does not count, because the
    /// same crash has already cost another unit of the job.
    bool UnitLost(const Job& unit, const UID& engine, TimePoint sent, TimePoint now);
    void UnitCompleted(const Job& unit, const UID& engine);
    /// For a unit that somebody has stopped. It may be tried again as if it had not begun.
    void UnitStopped(const Job& unit);

    void ResetEngine(const UID& engine);
    void ResetJob(const UID& job);
    void Clear();

private:
    /// Failures since the last complete unit.
    struct Streak {
        void Add(TimePoint now);
        bool HasReached(int64 limit) const { return limit > 0 && count >= limit; }
        TimePoint NextTry(Duration longest, int factor = 1) const;

        TimePoint first;
        TimePoint latest;
        TimePoint latestTry; // begun or failed
        int count = 0;
    };

    struct OwnStreak : Streak {
        TimePoint latestCrash; // that counted
    };

    struct JobRecord {
        Streak all;
        map<UID, OwnStreak> engines; // without those that have completed a unit since
    };

    /// An engine whose latest unit of a product has failed.
    struct EngineRecord {
        Streak streak; // counts the failures on jobs of which others have completed units since
        map<UID, int> unattributed; // the other failures, by job
    };

    TimePoint GetNextTry(const UID& job, unsigned int limit, Duration longest) const;

    struct Records {
        std::unordered_map<UID, JobRecord> jobs;
        map<std::pair<UID, UID>, EngineRecord> engines; // by engine and product
    };

    Guarded<Records, AdaptiveMutex> m_Records;
};

}
