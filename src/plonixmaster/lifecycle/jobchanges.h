#pragma once

#include <functional>

#include "store/jobs.h"

// Changes to held jobs that clients must hear of, and that can end a job.
namespace plonix {

struct Farm;

/// One edit of a job, in one hold of its lock.
class JobEdit {
public:
    /// Create it before changing the job.
    explicit JobEdit(const LockedJob& job);

    /// Finishes the job if the edit has left it with nothing to do, and releases the lock.
    void Conclude(Farm& farm, LockedJob job) const;

private:
    bool m_WasFinished;
    bool m_WasDone;
};

/// Logs that an unfinished job is about to be finished for lack of work.
void WarnOfNoWork(const Job& job);

using JobCondition = std::function<bool(const LockedJob&)>;

/// Triggers the parameter's event, which can veto the change. Then applies it and notifies the
/// watchers, if the job meets `condition` at that moment. Call it without a lock.
void SendJobParameterEvent(Farm& farm, const UID& job, const String& name, const String& value,
                           const JobCondition& condition = {});

/// Sets a pending job to "In Progress" if the unit is one of its owners. Call it without a lock.
void MarkJobInProgress(Farm& farm, const UID& job, const UID& unit);

/// Tells the watchers of `eventType` and of the job about a value. Call it under the job's lock.
void NotifyJobParameter(Farm& farm, const Job& job, const UID& eventType, const String& name,
                        const String& value);

/// Returns the value for a log line, masked if it is a secret of the job's product or, without a
/// job, of any product.
String LoggableValue(const Job* job, const String& name, const String& value);

/// Reports an engine, as "EngineUpdated" or "EngineRemoved", to the jobs that run once on each
/// engine. With "EngineUpdated", Null stands for all engines. Call it without a lock.
void UpdatePerEngineJobs(Farm& farm, const char* change, const UID& engine);

}
