#pragma once

#include <memory>

#include <zelk/uid.h>

namespace plonix {
using namespace zelk;

class ChangeFeed;
class Job;
class JobHistory;
class JobInfo;
class WorkHistoryElementMsg;

/// All jobs of the farm, as the master last reported them. For the GUI thread only, except where
/// noted.
class JobList {
public:
    struct Counts {
        uint64 total = 0;
        uint64 active = 0; ///< Unfinished jobs with running units of work.
        uint64 finished = 0;
    };

    JobList() = delete;

    /// Returns null for an unknown job.
    static std::shared_ptr<JobInfo> FindJobInfo(const UID& id);
    /// Thread-safe. Returns null for an unknown job.
    static std::shared_ptr<Job> GetJobA(const UID& id);
    /// Thread-safe. Ordered by ID.
    static vector<UID> GetAllJobs();
    static vector<std::shared_ptr<JobInfo>> GetAllJobInfos();
    static vector<UID> GetFinishedIDs();
    static Counts GetCounts();

    /// Job lists subscribe to it.
    static ChangeFeed& Changes();

    // For the handlers of the master's messages

    /// Adds the job or updates the record that it already has. `withStatus` says whether `job`
    /// carries its progress.
    static void InsertJob(const std::shared_ptr<Job>& job, bool withStatus);
    /// Returns false if the job is unknown.
    static bool UpdateJob(const UID& id, const String& name, const String& value);
    static void RemoveJob(const UID& id);
    /// Marks the lists and watchers that show the job. The job may be unknown.
    static void RefreshJob(const UID& id);
    static void SetHistory(const UID& id, JobHistory& history);
    /// Ignored unless the client keeps the job's history.
    static void AppendHistory(const WorkHistoryElementMsg& message);
    static void Clear();

    /// Begins a full report by the master. EndReport removes the jobs that it did not contain.
    static void BeginReport();
    static void EndReport();
    /// Asks again for the histories that displays hold, and drops the others.
    static void RenewHistories();
};

}
