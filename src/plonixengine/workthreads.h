#pragma once

#include <plonix/handlerlist.h>
#include <zelk/guarded.h>

#include "jobthread.h"
#include "workresults.h"

namespace plonix {

struct WorkParameterChangedEvt;

/// The units of work on this engine: those that run, each on a JobThread, and those that have ended
/// but whose result the master has not acknowledged.
///
/// Thread-safe. Never calls a thread while it holds its lock.
class WorkThreads : public Receiver {
public:
    WorkThreads(const EngineRecord& engine, MasterLink& master);
    /// Calls ShutdownAll.
    ~WorkThreads() override;

    void StartJob(const Assignment& assignment);
    /// Stops a running unit. Ignores a kept one, and reports an unknown one as Lost.
    void Interrupt(const UID& workID, int status, const String& reason);
    void JobUpdated(const std::shared_ptr<Job>& job);
    /// Stops every unit with the status Administrator Abort and waits for the threads. A unit that
    /// is still running after `grace` is stopped again, which kills its post-execute commands.
    void ShutdownAll(std::chrono::milliseconds grace = std::chrono::seconds(10));

    /// Returns the running and the kept units, each once.
    vector<std::shared_ptr<Job>> Units() const;
    /// Returns null unless a thread has a unit of this job.
    std::shared_ptr<Job> FindJob(const UID& id) const;
    WorkResults& Results() { return m_Results; }

private:
    /// Indexed by slot; null for a free one.
    vector<std::shared_ptr<JobThread>> Slots() const;
    /// The threads of the units that have not ended.
    vector<std::shared_ptr<JobThread>> Running() const;
    size_t Occupy(const std::shared_ptr<JobThread>& thread);
    void OnWorkParameterChanged(WorkParameterChangedEvt& event);

    const EngineRecord& m_Engine;
    WorkResults m_Results;
    Guarded<vector<std::weak_ptr<JobThread>>> m_Slots;
};

}
