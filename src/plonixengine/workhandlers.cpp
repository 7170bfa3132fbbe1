#include "workhandlers.h"

#include <plonix/enginemessages.h>
#include <plonix/infomessages.h>
#include <plonix/job.h>
#include <plonix/jobevents.h>
#include <plonix/jobfactory.h>
#include <plonix/localcopies.h>
#include <plonix/parameter.h>
#include <plonix/workmessages.h>
#include <zelk/application.h>
#include <zelk/file.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "jobtable.h"
#include "workthreads.h"

namespace plonix {
namespace {

template <class... MessageClass>
void IgnoreMessages(Receiver* receiver)
{
    (MessageClass::s_Signal.Connect(receiver, [](const auto&) {}), ...);
}

}

WorkHandlers::WorkHandlers(JobTable& jobs, WorkThreads& threads) : m_Jobs(jobs), m_Threads(threads)
{
    StartWorkMsg::s_Signal.Connect(this, &WorkHandlers::OnStartWorkMsg);
    StopWorkMsg::s_Signal.Connect(this, &WorkHandlers::OnStopWorkMsg);
    StartJobInfoMsg::s_Signal.Connect(this, [this](const auto&) { m_IsAnswer = true; });
    JobMsg::s_Signal.Connect(this, &WorkHandlers::OnJobMsg);
    EndJobInfoMsg::s_Signal.Connect(this, [this](const auto&) { m_IsAnswer = false; });
    JobParameterMsg::s_Signal.Connect(this, &WorkHandlers::OnJobParameterMsg);
    FinishedJobMsg::s_Signal.Connect(this, &WorkHandlers::OnFinishedJobMsg);
    DeleteJobMsg::s_Signal.Connect(this, &WorkHandlers::OnDeleteJobMsg);
    FinishedWorkMsg::s_Signal.Connect(this, [this](const auto& acknowledgement) {
        m_Threads.Results().Forget(acknowledgement->m_WorkID);
    });

    // The master sends these to every client that follows this engine, the engine included.
    IgnoreMessages<AssignedWorkMsg, EngineHistoryElementMsg, FirstWorkStartedMsg, StartedWorkMsg,
                   WorkHistoryElementMsg, WorkParameterChangedMsg>(this);
}

void WorkHandlers::OnStartWorkMsg(const std::shared_ptr<StartWorkMsg>& message)
{
    _CallEntry here;

    const std::shared_ptr<Job>& job = message->m_Job;
    const std::shared_ptr<Job>& work = message->m_Work;
    if (!job)
        return LogWarning("Requested to start job, but no job supplied!");
    if (!work)
        return LogWarning("Requested to start Job '" + job->Name() + "', but no work supplied!");

    const std::chrono::duration<double> delay = message->m_Delay.ToDuration();
    LogInfo("Requested to start job '" + job->Name() + " " + work->Name() + "' ("
            + work->TypeString()
            + SFormat(") with %d CPUs after %.1f seconds", work->CPUs(), delay.count()));

    m_Threads.StartJob({job, work, message->m_Delay, m_Jobs.Store(job)});
}

void WorkHandlers::OnStopWorkMsg(const std::shared_ptr<StopWorkMsg>& message)
{
    LogDebug("Requested to Stop Work " + message->m_ID.ToString() + ": " + message->m_Reason);
    m_Threads.Interrupt(message->m_ID, message->m_Status, message->m_Reason);
}

void WorkHandlers::OnJobMsg(const std::shared_ptr<JobMsg>& message)
{
    const std::shared_ptr<Job>& job = message->m_Job;
    const UID id = job->ID();
    // Otherwise a FinishedJobMsg follows, and the job's cleanup may need the copies.
    if (m_IsAnswer && job->IsFinished() && !m_Threads.FindJob(id)) {
        localcopies::RemoveFolder(id);
        m_Jobs.Erase(id);
    } else if (m_Jobs.Find(id)) {
        UpdateJob(job);
    }
}

void WorkHandlers::OnJobParameterMsg(const std::shared_ptr<JobParameterMsg>& message)
{
    _CallEntry here;

    const std::shared_ptr<Job> stored = m_Jobs.Find(message->m_JobID);
    if (!stored)
        return;
    const auto parameter = JobFactory::GetTypeParameterInfo(stored->Type(), message->m_Name);
    if (!parameter || parameter->HasNoParentUpdate())
        return;

    const std::shared_ptr<Job> changed = SDuplicateJob(*stored, /*copyDistributor=*/true);
    changed->SetParameter(message->m_Name, message->m_Value);
    UpdateJob(changed);
}

void WorkHandlers::UpdateJob(const std::shared_ptr<Job>& job)
{
    m_Jobs.Store(job);
    m_Threads.JobUpdated(job);
}

void WorkHandlers::OnFinishedJobMsg(const std::shared_ptr<FinishedJobMsg>& message)
{
    _CallEntry here;

    const std::shared_ptr<Job>& job = message->m_Job;
    LogInfo("Job '" + job->Name() + "' has finished. Removing from our set of seen jobs.");

    job->SetEventHandlers(Job::k_AllEvents);
    FinishedJobEvt event;
    event.job = job;
    event.Trigger();
    m_Jobs.Erase(job->ID());
}

void WorkHandlers::OnDeleteJobMsg(const std::shared_ptr<DeleteJobMsg>& message)
{
    _CallEntry here;

    const Path folder = Application::GetLogDir() / "WorkLogs" / message->m_JobID.ToString();
    LogInfo("Removing all job logs in folder: " + folder);
    File::Delete(folder);

    // The job is still in the table if it finished while this engine was not connected.
    m_Jobs.Erase(message->m_JobID);
}

}
