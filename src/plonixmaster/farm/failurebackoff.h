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

/// Decides when an engine gets work after its latest unit of a product has failed.
///
/// Either the engine or the job can be at fault. Broken engines fail at once and are free again at
/// once, so without pauses a few of them would take every job to its failure limit. Until it
/// completes a unit of the product, such a failing engine
/// - gets a job at once if it has not failed on it, and others complete units of it or no failing
///   engine has tried it;
/// - gets a job that others complete again after 20 seconds, if it has failed only once;
/// - gets any other job after a pause that all failing engines share, because the job's failures
///   are counted together. It doubles with each retry, with each failure of the engine itself, and
///   with each failure after which others have completed units, so that broken engines go last;
/// - gets nothing for as long as it has been failing, once others have completed units of jobs after
///   "MaxTypeFailures" of its failures on them.
///
/// Nothing is stored. Thread-safe; its lock is a leaf.
class FailureBackoff {
public:
    /// When an engine may get work of a product at all, and of one of its jobs.
    struct NextTry {
        TimePoint ofProduct = TimePoint::min();
        TimePoint ofJob = TimePoint::min();
    };

    /// A negative `maxTypeFailures` turns all pauses off.
    NextTry GetNextTry(const UID& engine, const UID& type, const UID& job,
                       int maxTypeFailures) const;
    /// When the first failing engine may get the job.
    TimePoint GetFirstTry(const UID& job) const;
    /// The products for which the engine may have to wait.
    set<UID> FailingProducts(const UID& engine, int maxTypeFailures) const;

    void UnitSent(const Job& job, const UID& engine, TimePoint now);
    void UnitFailed(const Job& unit, const UID& engine, TimePoint now);
    void UnitCompleted(const Job& unit, const UID& engine);

    void ResetEngine(const UID& engine);
    void ResetJob(const UID& job);
    void Clear();

private:
    /// The failures of one engine on one product since it last completed a unit.
    struct EngineRecord {
        TimePoint first;
        TimePoint latest;
        int count = 0;
        int attributable = 0; // after which others completed units of the same job
    };

    struct JobRecord {
        struct Failures {
            int count = 0;
            bool othersCompleted = false;
        };

        /// For a failing engine that has failed on this job so many times. `blame` is its number of
        /// attributable failures.
        TimePoint NextTry(int ownFailures, int blame) const;
        /// True if the engine may repeat the job soon. On a large farm, some engine fails by chance all
        /// the time, and must not wait for the others that have.
        bool IsOpenTo(const EngineRecord& engine) const { return completes && engine.count == 1; }

        TimePoint latest; // start or failure on a failing engine
        int retries = 0; // by failing engines, since one of them completed a unit
        bool completes = false; // units, since the latest failure
        map<UID, Failures> engines; // that have failed since they last completed a unit of the job
    };

    struct Records {
        map<std::pair<UID, UID>, EngineRecord> engines; // by engine and product
        std::unordered_map<UID, JobRecord> jobs;
    };

    Guarded<Records, AdaptiveMutex> m_Records;
};

}
