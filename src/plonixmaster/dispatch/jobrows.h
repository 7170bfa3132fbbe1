#pragma once

#include <unordered_map>

#include "dispatch/engineroom.h"
#include "dispatch/stagger.h"
#include "store/jobs.h"

namespace plonix {

struct Farm;

/// The values of a published job that dispatching depends on, parsed once.
struct JobRow {
    explicit JobRow(std::shared_ptr<const JobEntry> entry);

    /// Reads the job again if it has been published since.
    void Update();
    /// Like Job::MustWaitForJob, but asks the distributor only about jobs that have changed.
    bool IsWaitingForAnother(const Jobs& jobs);

    struct Dependency {
        UID id;
        Job::DependencyType type;
        std::shared_ptr<const Job> seen; ///< The state for which `blocks` holds.
        bool blocks = false;
    };

    /// Set if no engine can get the job for the rest of the current pass.
    bool closed = false;

    std::shared_ptr<const JobEntry> entry;
    std::shared_ptr<const Job> job;
    UID id;
    UID type;
    UID pool;
    Time created;
    Time startAfter;
    bool paused = false;
    bool finished = false;
    bool hasOwnBoost = false;
    int priority = 0;
    int failureLimit = 0;
    int usageLimit = 0;
    Needs needs;
    StaggerSettings stagger;
    String creator;
    set<UID> excludeEngines;
    set<UID> includeEngines;
    vector<Dependency> dependencies;

private:
    void ReadValues();
};

/// The failures that count for a job's limit. Its own "FailureLimit" counts all since the last reset,
/// and that of the master those in a row.
struct JobFailures {
    uint64 count;
    int64 limit;
    TimePoint nextTry; ///< See FailureStreaks.
};

JobFailures GetFailures(const Farm& farm, const UID& job, int ownLimit);

/// The rows of the jobs that are neither finished nor paused, kept from one pass to the next.
///
/// Not thread-safe.
class JobRows {
public:
    /// The pool, or `UID::Full` for all pools, and the dispatch queue.
    using ListKey = std::pair<UID, int>;

    /// Brings the rows up to date. Rows and lists stay valid until the next call.
    void Refresh(const Jobs& jobs, const DistributionOptions& options);
    /// In no particular order. Has either the lists of single pools or those of `UID::Full`, as the
    /// option "IgnorePoolPriority" requires.
    const map<ListKey, vector<JobRow*>>& Lists() const { return m_Lists; }

private:
    bool ProductsChanged() const;

    std::unordered_map<const JobEntry*, JobRow> m_Rows;
    map<ListKey, vector<JobRow*>> m_Lists;

    // What the rows were built from. Products supply the values that a job lacks.
    std::optional<uint64> m_ChangeCount;
    bool m_IgnorePoolPriority = false;
    map<UID, std::shared_ptr<const Product>> m_Products;
};

}
