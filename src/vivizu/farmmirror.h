#pragma once

#include <functional>
#include <memory>
#include <optional>

#include <plonix/handlerlist.h>
#include <zelk/guarded.h>
#include <zelk/time.h>
#include <zelk/uid.h>

namespace plonix {
using namespace zelk;

class AssignedWorkMsg;
class DeleteJobMsg;
class DeletePoolMsg;
class EndEngineInfoMsg;
class EndJobInfoMsg;
class EngineMsg;
class FinishedJobMsg;
class FinishedWorkMsg;
class FirstWorkStartedMsg;
class Job;
class JobMsg;
class JobParameterMsg;
class PoolMsg;
class StartEngineInfoMsg;
class StartJobInfoMsg;
class StartedWorkMsg;
class WorkParameterChangedMsg;

/// Keeps a copy of the master's jobs and running units of work, and of the names of its pools and
/// engines, and reports what happens to the jobs.
///
/// Messages are handled on one thread. The queries are thread-safe.
class FarmMirror : public Receiver {
public:
    /// `event` is a RuleEvent. The job is the unit of work if the event is about one.
    using Report = std::function<void(int event, const std::shared_ptr<Job>& job)>;

    explicit FarmMirror(Report report) : m_Report(std::move(report)) {}

    /// Starts to handle the master's messages.
    void ConnectHandlers();
    /// Asks the master for the present state and for all changes that this class follows.
    static void Subscribe();
    void Clear();

    /// Returns null for an unknown job.
    std::shared_ptr<Job> FindJob(const UID& id) const;
    /// In the order of the IDs.
    vector<UID> GetAllJobs() const;
    std::optional<String> FindEngineName(const UID& id) const;
    /// Returns the name of the pool, or of the engine, that a job is sent to.
    std::optional<String> FindPoolName(const UID& id) const;

private:
    using JobTable = map<UID, std::shared_ptr<Job>>;

    struct Names {
        map<UID, String> pools{{UID::Null, "Whole System"}};
        map<UID, String> engines;
    };

    void OnPoolMsg(const std::shared_ptr<PoolMsg>& message);
    void OnDeletePoolMsg(const std::shared_ptr<DeletePoolMsg>& message);
    void OnEngineMsg(const std::shared_ptr<EngineMsg>& message);
    void OnStartEngineInfoMsg(const std::shared_ptr<StartEngineInfoMsg>&) {}
    void OnEndEngineInfoMsg(const std::shared_ptr<EndEngineInfoMsg>&) {}
    void OnStartJobInfoMsg(const std::shared_ptr<StartJobInfoMsg>&) { m_JobsComplete = false; }
    void OnEndJobInfoMsg(const std::shared_ptr<EndJobInfoMsg>&) { m_JobsComplete = true; }
    void OnJobMsg(const std::shared_ptr<JobMsg>& message);
    void OnJobParameterMsg(const std::shared_ptr<JobParameterMsg>& message);
    void OnFinishedJobMsg(const std::shared_ptr<FinishedJobMsg>& message);
    void OnDeleteJobMsg(const std::shared_ptr<DeleteJobMsg>& message);
    void OnFirstWorkStartedMsg(const std::shared_ptr<FirstWorkStartedMsg>& message);
    void OnAssignedWorkMsg(const std::shared_ptr<AssignedWorkMsg>& message);
    void OnStartedWorkMsg(const std::shared_ptr<StartedWorkMsg>& message);
    void OnWorkParameterMsg(const std::shared_ptr<WorkParameterChangedMsg>& message);
    void OnFinishedWorkMsg(const std::shared_ptr<FinishedWorkMsg>& message);

    /// Returns the job that was stored under this ID before, or null.
    std::shared_ptr<Job> Store(const std::shared_ptr<Job>& job);
    void ReportPauseChange(bool wasPaused, const std::shared_ptr<Job>& job) const;
    void WarnOfUnknownWork(const UID& id, Time now);

    const Report m_Report;
    Guarded<Names> m_Names;
    Guarded<JobTable> m_Jobs;
    JobTable m_Work;
    /// False while the master sends what was asked for: jobs and running units, which are no news.
    bool m_JobsComplete = false;
    /// The unknown units whose end was logged, and until when that is not repeated.
    map<UID, Time> m_UnknownWork;
};

}
