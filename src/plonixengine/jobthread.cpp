#include "jobthread.h"

#include <plonix/firstwork.h>
#include <plonix/job.h>
#include <plonix/workevents.h>
#include <plonix/workmessages.h>
#include <zelk/failure.h>
#include <zelk/log.h>

#include "enginerecord.h"
#include "imageloss.h"
#include "workresults.h"

namespace plonix {
namespace {

const char* StartingOrNot(const Job& work)
{
    return work.IsStarted() ? " starting" : " not starting";
}

}

std::shared_ptr<JobThread> JobThread::Create(const Assignment& assignment,
                                             const EngineRecord& engine, WorkResults& results)
{
    return {new JobThread(assignment, engine, results), Retire};
}

JobThread::JobThread(const Assignment& assignment, const EngineRecord& engine, WorkResults& results)
    : Thread("JobThread"),
      m_Engine(engine),
      m_Results(results),
      m_Job(assignment.job),
      m_Work(assignment.work),
      m_Delay(assignment.delay),
      m_FirstWorkDone(assignment.firstWorkDone)
{
}

void JobThread::Launch(const std::shared_ptr<JobThread>& thread)
{
    _CallEntry here;

    thread->m_Self = thread;
    thread->m_Work->SetEventHandlers(Job::k_AllEvents);
    if (const auto failure = FailureOf([&] { thread->Start(); })) {
        thread->FailStartup(*failure);
        thread->End(ProcessingWorkMsg::Create());
        thread->Cleanup();
    }
}

void JobThread::WaitUntilEnded(std::chrono::steady_clock::time_point deadline)
{
    auto state = m_State.Lock();
    state.WaitUntil(m_Ended, deadline, [&] { return state->phase == Phase::Ended; });
}

void JobThread::Interrupt(int status)
{
    _CallEntry here;

    const State before = m_State.With([&](State& state) {
        // Also ends a wait for another unit's first-work command.
        if (state.phase == Phase::Starting)
            m_Work->SetStatus(status);
        return std::exchange(state, {state.phase, status});
    });
    if (before.phase == Phase::Ended)
        return LogWarning("No work in this JobThread to interrupt");

    if (before.interruptStatus)
        LogWarning("Work " + m_Work->Name() + " was already interupted to status: "
                   + m_Work->StatusAsString(*before.interruptStatus));
    LogStatus("Interrupting work " + m_Work->Name() + ": " + m_Work->StatusAsString(status));

    m_Interrupted.Signal();
    if (before.phase == Phase::Executing)
        m_Work->Interrupt(status);
    else
        m_Commands.Cancel();
}

void JobThread::JobUpdated(const std::shared_ptr<Job>& job)
{
    if (job->ID() != m_Job.Copy()->ID())
        return;
    LogDebug("JobThread updating job: " + job->Name());
    m_Job.Exchange(job);
    LogDebug("JobThread updating work from parent: " + m_Work->Name());
    m_Work->UpdateFromParent(*job);
}

bool JobThread::Execute()
{
    _CallEntry here;

    Platform::TempEnvMap environment;
    if (StartWork(environment)) {
        RunWork();
        End(FinishedWorkMsg::Create());
    } else {
        End(ProcessingWorkMsg::Create());
        LogDebug("Not sending FinishedWorkMsg because the work status should already have been "
                 "reported");
    }

    if (const auto failure = FailureOf([this] { Announce(WorkFinishedEvt()); }))
        LogWarning("A handler of WorkFinishedEvt failed for " + Label() + ": " + *failure);
    m_Work->SetEnvironmentMap(nullptr);
    return false;
}

void JobThread::Cleanup()
{
    LogDebug("JobThread finished all processing. Detaching from Job " + m_Work->Name());
    m_Work->SetEventHandlers(Job::k_NoEvents);
    m_Self.reset();
}

bool JobThread::StartWork(Platform::TempEnvMap& environment)
{
    _CallEntry here;

    LogDebug("Starting Job Thread for work: " + m_Work->Name());
    bool ready = false;
    const auto failure = FailureOf([&] {
        m_Work->SetEnvironmentMap(&environment);
        m_Work->PrepareEnvironment(environment);
        ready = RunStartEvents();
    });
    if (failure)
        FailStartup(*failure);
    return ready && BeginExecuting();
}

bool JobThread::RunStartEvents()
{
    WorkAssignedEvt assigned;
    Announce(assigned);
    if (!MayStart()) {
        LogStatus("Work status set to '" + m_Work->StatusAsString()
                  + "' after WorkAssignedEvt. Not starting.");
        return false;
    }
    if (!WaitStaggerDelay() || !RunFirstWorkEvent())
        return false;

    Announce(WorkStartedEvt());
    LogDebug("Job status set to " + m_Work->StatusAsString()
             + " after WorkStarting event:" + StartingOrNot(*m_Work));
    return true;
}

bool JobThread::WaitStaggerDelay()
{
    _CallEntry here;

    if (m_Delay > Time()) {
        const String note = "Starting stagger delay "
            + m_Delay.FormatDuration(Time::SecondsShort, Time::HoursShort, Time::MillisecondsShort,
                                     /*space=*/true, /*width=*/0, ' ', std::chrono::days(1000));
        m_Work->DoWorkParameterChange(p_Note, note);
        LogInfo("... " + note);
        if (m_Interrupted.Wait(m_Delay.ToDuration()))
            return false;
    }
    LogDebug("... Done with start delay");
    return true;
}

bool JobThread::RunFirstWorkEvent()
{
    const auto announce = [this] {
        Announce(FirstWorkEvt());
        LogDebug("Job status set to '" + m_Work->StatusAsString()
                 + "' after FirstWorkEvt:" + StartingOrNot(*m_Work));
        *m_FirstWorkDone = MayStart();
    };
    return CompleteFirstWork(
               *m_Work, [this] { return m_FirstWorkDone->load(); }, announce)
        && MayStart();
}

bool JobThread::MayStart() const
{
    return !m_State.Lock()->interruptStatus && m_Work->IsStarted();
}

bool JobThread::BeginExecuting()
{
    const auto state = m_State.Lock();
    if (state->interruptStatus || !m_Work->IsStarted())
        return false;
    if (m_Work->Status() == JobStatus::Assigned)
        m_Work->SetStatus(JobStatus::InProgress);
    state->phase = Phase::Executing;
    return true;
}

void JobThread::RunWork()
{
    if (const auto failure = FailureOf([this] { ExecuteWork(); }))
        FailRun(*failure);
    if (const auto failure = FailureOf([this] { PostExecute(); }))
        FailRun(*failure);
}

void JobThread::ExecuteWork()
{
    _CallEntry here;

    m_Results.Send(ProcessingWorkMsg::Create(m_Work->ID(), m_Work->Status()),
                   WorkResults::Clock::now());
    LogStatus("Executing Work " + Label());
    m_Work->SetStatus(m_Work->Execute());
    if (m_Work->IsFinished())
        m_Work->SetFinishedTime(Time::CurrentTime());
}

void JobThread::PostExecute()
{
    _CallEntry here;

    m_State.Lock()->phase = Phase::PostExecute;
    if (const String loss = DescribeImageLoss(*m_Work, m_Engine.Get()); !loss.Empty()) {
        LogWarning(loss);
        Fail(loss, loss);
    }
    Announce(WorkPostExecuteEvt());
}

void JobThread::End(const std::shared_ptr<ProcessingWorkMsg>& report)
{
    _CallEntry here;

    // A command that a stop has killed has made the unit Unsuccessful, but the stop decides.
    const bool commandKilled = m_Commands.AnyKilled();
    m_State.With([&](State& state) {
        if (state.interruptStatus && (state.phase == Phase::Starting || commandKilled))
            m_Work->SetStatus(*state.interruptStatus);
        report->FromJob(m_Work);

        // In one step, so that the unit is always either running or kept.
        m_Results.Keep(m_Work, report->m_Status);
        state.phase = Phase::Ended;
    });
    m_Ended.notify_all();

    LogStatus("Finished Work " + Label() + " with status "
              + m_Work->StatusAsString(report->m_Status));
    if (report->Type() == FinishedWorkMsg::TYPE() && WouldLog(LogLevel::Debug))
        LogDebug("Sending FinishedWorkMsg for this job: " + report->DisplayAsString());
    m_Results.Send(report, WorkResults::Clock::now());
}

void JobThread::FailStartup(const String& reason)
{
    const String text = "JobThread startup threw exception: " + reason;
    LogWarning(text);
    Fail(text, text);
}

void JobThread::FailRun(const String& reason)
{
    LogWarning("Worker terminated by exception");
    Fail(reason, "Worker terminated by excpetion in Plonix");
}

void JobThread::Fail(const String& note, const String& lastError)
{
    m_Work->SetStatus(JobStatus::Unsuccessful);
    const auto failure = FailureOf([&] {
        m_Work->SetParameter(p_LastError, lastError);
        m_Work->DoWorkParameterChange(p_Note, note);
        m_Work->DoWorkParameterChange(p_LastError, lastError);
    });
    if (failure)
        LogWarning("Unable to report why " + Label() + " failed: " + *failure);
}

void JobThread::Announce(WorkEvent& event) const
{
    event.job = m_Job.Copy();
    event.work = m_Work;
    event.engine = m_Engine.Get();
    event.Trigger();
}

String JobThread::Label() const
{
    return m_Job.Copy()->Name() + ": " + m_Work->Name();
}

}
