#pragma once

#include <atomic>
#include <optional>

#include <zelk/platform.h>
#include <zelk/thread.h>
#include <zelk/trigger.h>

#include "awaitedcommands.h"

namespace plonix {

class EngineRecord;
class ProcessingWorkMsg;
class WorkResults;
struct WorkEvent;

/// What the master asks a worker to run.
struct Assignment {
    std::shared_ptr<Job> job;
    std::shared_ptr<Job> work;
    Time delay{}; ///< The stagger delay.
    std::shared_ptr<std::atomic<bool>> firstWorkDone; ///< Shared by the units of the job.
};

/// Runs one unit of work: its events, its stagger delay and its Execute.
///
/// The master always learns the outcome: from a ProcessingWorkMsg if the unit did not start,
/// otherwise from a FinishedWorkMsg.
///
/// The object stays alive while its thread runs. Thread-safe.
class JobThread final : public Thread {
public:
    /// `engine` and `results` must outlive the thread.
    static std::shared_ptr<JobThread> Create(const Assignment& assignment,
                                             const EngineRecord& engine, WorkResults& results);
    /// If no thread can be created, reports the unit as Unsuccessful.
    static void Launch(const std::shared_ptr<JobThread>& thread);

    const std::shared_ptr<Job>& Work() const { return m_Work; }
    std::shared_ptr<Job> ParentJob() const { return m_Job.Copy(); }
    /// True once the result is final. The thread may still be starting the last event commands.
    bool HasEnded() const { return m_State.Lock()->phase == Phase::Ended; }
    /// Blocks until HasEnded is true or the deadline has passed.
    void WaitUntilEnded(std::chrono::steady_clock::time_point deadline);

    /// Ends the stagger delay, the unit's Execute or an awaited command, and gives the unit this
    /// status. The commands that follow Execute still run, until the next call.
    void Interrupt(int status);
    /// Passes a changed job on to the unit.
    void JobUpdated(const std::shared_ptr<Job>& job);

private:
    enum class Phase { Starting, Executing, PostExecute, Ended };

    struct State {
        Phase phase = Phase::Starting;
        std::optional<int> interruptStatus;
    };

    JobThread(const Assignment& assignment, const EngineRecord& engine, WorkResults& results);

    bool Execute() override;
    void Cleanup() override;

    /// Returns false if the unit must not run.
    bool StartWork(Platform::TempEnvMap& environment);
    bool RunStartEvents();
    bool WaitStaggerDelay();
    bool RunFirstWorkEvent();
    bool MayStart() const;
    bool BeginExecuting();

    void RunWork();
    void ExecuteWork();
    void PostExecute();

    /// Makes the unit's status final and sends it in `report`.
    void End(const std::shared_ptr<ProcessingWorkMsg>& report);
    void FailStartup(const String& reason);
    void FailRun(const String& reason);
    void Fail(const String& note, const String& lastError);

    /// Fills the event and triggers it.
    void Announce(WorkEvent&& event) const { Announce(event); }
    void Announce(WorkEvent& event) const;
    String Label() const;

    const EngineRecord& m_Engine;
    WorkResults& m_Results;
    Guarded<std::shared_ptr<Job>> m_Job;
    const std::shared_ptr<Job> m_Work;
    const Time m_Delay;
    const std::shared_ptr<std::atomic<bool>> m_FirstWorkDone;

    Guarded<State> m_State; // taken before the locks of the unit's values and of m_Results
    std::condition_variable m_Ended;
    AwaitedCommands m_Commands{*m_Work};
    Trigger m_Interrupted;
    std::shared_ptr<JobThread> m_Self;
};

}
