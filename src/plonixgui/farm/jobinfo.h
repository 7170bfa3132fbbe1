#pragma once

#include <memory>

#include <plonix/jobhistory.h>

namespace plonix {
using namespace zelk;

class Job;

/// The client's record of one job. For the GUI thread only.
///
/// The record and its job stay the same objects as long as the farm has the job, also after a
/// reconnection: newer values are copied into them.
class JobInfo : public std::enable_shared_from_this<JobInfo> {
public:
    enum class State { Queued, Paused, Active, Finished };

    explicit JobInfo(std::shared_ptr<Job> job);

    const UID& ID() const { return m_ID; }
    /// The job's product.
    const UID& Type() const { return m_Type; }
    /// Never null. Any thread can read the job's values; only the collection changes them.
    const std::shared_ptr<Job>& GetJob() const { return m_Job; }

    /// `Active` means that units of work are running, also if the job is paused or finished.
    State GetState() const;
    String Status() const;
    String Summary() const;
    String Pool() const;
    String WaitForString() const;

    // The history is fetched from the master only for the displays that hold it.

    /// Describes the changes of a history, for displays that update only what has changed. A new
    /// `version` means that the whole history was replaced and that `changedWork` starts over.
    struct HistoryLog {
        uint64 version = 0;
        vector<UID> changedWork; ///< The work IDs of the changed runs, oldest first.
    };

    /// Empty until it has arrived. Each change also marks the job's watchers.
    const JobHistory& History() const { return m_History; }
    bool HasHistory() const { return m_HasHistory; }
    const HistoryLog& GetHistoryLog() const { return m_HistoryLog; }

private:
    friend class HistoryHold;
    friend class HistoryTimer;
    friend class JobList;

    void HoldHistory();
    void ReleaseHistory();
    void RequestHistory();
    bool IsHistoryKept() const { return static_cast<bool>(m_HistoryKeptUntil); }
    /// Drops the history if nobody has needed it for a while. Returns true if there is none left.
    bool CheckHistory(Time now);
    void DropHistory();

    const UID m_ID;
    const std::shared_ptr<Job> m_Job;
    UID m_Type; // read from the job's values, which takes long for thousands of jobs
    JobHistory m_History;
    HistoryLog m_HistoryLog;
    Time m_HistoryKeptUntil; // zero while no history is requested or kept
    int m_HistoryHolds = 0;
    bool m_HasHistory = false; // false until a requested history has arrived
    bool m_Finished = false; // as last counted by the collection
    uint64 m_Report = 0; // the refresh in which the master last reported the job
};

/// Keeps a job's history in memory, and requests it if necessary, while the hold exists.
class HistoryHold {
public:
    HistoryHold() = default;
    /// Holds nothing if `job` is null.
    explicit HistoryHold(std::shared_ptr<JobInfo> job);
    /// Holds the history of this job instead. Does nothing if it already does.
    void MoveTo(const std::shared_ptr<JobInfo>& job);
    ~HistoryHold();
    HistoryHold(HistoryHold&& other) noexcept : m_Job(std::move(other.m_Job)) {}
    HistoryHold& operator=(HistoryHold&& other) noexcept
    {
        m_Job.swap(other.m_Job);
        return *this;
    }

private:
    std::shared_ptr<JobInfo> m_Job;
};

}
