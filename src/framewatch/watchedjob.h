#pragma once

#include <array>
#include <memory>

#include <plonix/workmessages.h>

#include "expectedframes.h"

namespace plonix {

struct Query;

/// What is about to happen to bad files.
enum class Purpose { Render, Delete };

/// Matches the unfinished jobs that write the same files as `job`, and few others.
Query QueryForSharedFiles(const Job& job, Purpose purpose);

/// The job whose files are checked, as the master last reported it, and the jobs that render some of
/// its frames again.
///
/// Not thread-safe.
class WatchedJob {
public:
    /// What a report has changed about the list of expected files.
    struct Change {
        bool formats = false;
        bool frames = false;
    };

    explicit WatchedJob(const UID& id = UID::Null) : m_ID(id) {}

    const UID& ID() const { return m_ID; }
    /// Null until the master has reported the job, and after it was deleted.
    const std::shared_ptr<Job>& Get() const { return m_Job; }
    explicit operator bool() const { return m_Job != nullptr; }
    bool IsDeleted() const { return m_Deleted; }

    // These take over reports of the master, and ignore those about other jobs.

    Change Update(const JobMsg& message);
    Change Update(const JobParameterMsg& message);
    /// Returns true if the watched job no longer exists.
    bool Delete(const UID& id);

    /// Forgets the job until the master reports it again.
    void Disconnect();

    /// Submits a job that renders these frames again, and returns it. Returns null if the range is not
    /// accepted.
    std::shared_ptr<const Job> Repeat(const FrameSet& frames);

    /// Asks the master which files of this format are unfinished. Until a job has named its images, it
    /// counts only before a deletion, if it renders the same scene.
    void RequestProgress(Purpose purpose, const Path& format);
    /// Takes over a running unit, which can belong to any job.
    void Update(const StartedWorkMsg& message);
    /// Call this for each EndJobInfoMsg. Returns true if no other answer is awaited.
    bool EndAnswer();
    /// The files that the job has yet to write, and those that other jobs were writing when the master
    /// answered. Once another job has finished a file, also all that it has yet to write.
    ///
    /// Before files are rendered again, paused jobs do not count, but those of Repeat do from the
    /// beginning.
    UnfinishedFiles Unfinished(Purpose purpose) const;

private:
    /// What decides which files are expected. The first values decide the formats.
    using Source = std::array<String, 11>;
    static constexpr int k_FormatValues = 3;

    struct Repeated {
        std::shared_ptr<Job> job;
        bool reported = false; ///< The master has the job.
        bool mayBeLost = false; ///< The connection ended before the master reported the job.
    };

    static Source SourceOf(const Job& job);
    /// Compares the job with what the last change was reported for.
    Change TakeChange();
    /// Asks the master for these jobs and their running units.
    void Request(vector<UID> jobs);

    UID m_ID;
    std::shared_ptr<Job> m_Job;
    Source m_Source; // kept during a disconnection, so that the list stays as it is
    bool m_Deleted = false;
    map<UID, Repeated> m_Repeated; // without those that have finished
    // Of the last request:
    Purpose m_Purpose = Purpose::Render;
    String m_Format; // without the width of its numbers
    map<UID, std::shared_ptr<const Job>> m_Others; // that write the same files
    UnfinishedFiles m_InProgress; // in running units
    int m_AwaitedAnswers = 1; // after each connection, the program asks for the watched job
};

}
