#pragma once

#include <memory>

#include <zelk/time.h>
#include <zelk/uid.h>

namespace plonix {
using namespace zelk;

class ChangeFeed;
class EngineInfo;
class Job;
class JobInfo;

/// A unit of work that an engine is running or about to run. None of the pointers is null.
///
/// The record and its unit stay the same objects as long as the unit is in progress.
struct WorkInfo {
    std::shared_ptr<JobInfo> job;
    std::shared_ptr<Job> work;
    std::shared_ptr<EngineInfo> engine;
    Time start; ///< Zero until the unit has started.
    uint64 report = 0; ///< The refresh in which the master last reported the unit.

    String Name() const;
    String Pool() const;
    /// Counts from the unit's creation until it has started.
    Time Elapsed(Time now) const;
};

/// The units of work in progress. For the GUI thread only.
class WorkList {
public:
    using Work = std::shared_ptr<WorkInfo>;

    WorkList() = delete;

    /// Returns null for an unknown unit.
    static Work FindWork(const UID& id);
    static vector<Work> GetAllWork();
    /// In the order in which the units were reported.
    static vector<Work> GetAllWorkForJob(const UID& job);
    static vector<Work> GetAllWorkForEngine(const UID& engine);
    static size_t GetCount();
    static size_t GetJobCurrentCount(const UID& job);
    static size_t GetEngineCurrentCount(const UID& engine);
    /// The number of unfinished jobs with running units.
    static size_t GetActiveJobCount();
    /// The units whose priority is lower.
    static vector<UID> WorkUnderPriority(int priority);

    /// Work lists subscribe to it. The units of a marked job or engine depend on it.
    static ChangeFeed& Changes();

    // For the handlers of the master's messages. A change also refreshes the unit's job and engine.

    /// Adds the unit or updates the record that it already has.
    static void InsertWork(const std::shared_ptr<JobInfo>& job, const std::shared_ptr<Job>& unit,
                           const std::shared_ptr<EngineInfo>& engine);
    static void SetStartTime(const UID& id, Time start);
    static void UpdateWork(const UID& id, const String& name, const String& value);
    /// Returns the removed record, or null.
    static Work RemoveWork(const UID& id);
    /// Removes the units of a job or of an engine.
    static void RemoveJob(const UID& job);
    static void RemoveEngine(const UID& engine);
    /// Gives the job's units the values that they inherit.
    static void UpdateFromJob(const Job& job);
    static void UpdateFromJob(const UID& job, const String& name, const String& value);
    static void Clear();

    /// Begins a full report by the master. EndReport removes the units that it did not contain.
    static void BeginReport();
    static void EndReport();
};

}
