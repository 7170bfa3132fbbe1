#include "farmmirror.h"

#include <ranges>

#include <plonix/enginemessages.h>
#include <plonix/events.h>
#include <plonix/infomessages.h>
#include <plonix/job.h>
#include <plonix/jobmessages.h>
#include <plonix/messenger.h>
#include <plonix/poolmessages.h>
#include <plonix/secrets.h>
#include <plonix/workmessages.h>
#include <zelk/log.h>

#include "notification.h"

namespace plonix {
namespace {

String InBraces(const UID& id)
{
    return "{" + id.ToString() + "}";
}

template <class Value>
std::optional<Value> Find(const map<UID, Value>& table, const UID& id)
{
    const auto found = table.find(id);
    return found == table.end() ? std::nullopt : std::optional(found->second);
}

/// Returns the removed job, or null.
std::shared_ptr<Job> Take(map<UID, std::shared_ptr<Job>>& table, const UID& id)
{
    const auto node = table.extract(id);
    return node ? node.mapped() : nullptr;
}

}

void FarmMirror::ConnectHandlers()
{
    AssignedWorkMsg::s_Signal.Connect(this, &FarmMirror::OnAssignedWorkMsg);
    DeleteJobMsg::s_Signal.Connect(this, &FarmMirror::OnDeleteJobMsg);
    DeletePoolMsg::s_Signal.Connect(this, &FarmMirror::OnDeletePoolMsg);
    EndEngineInfoMsg::s_Signal.Connect(this, &FarmMirror::OnEndEngineInfoMsg);
    EndJobInfoMsg::s_Signal.Connect(this, &FarmMirror::OnEndJobInfoMsg);
    EngineMsg::s_Signal.Connect(this, &FarmMirror::OnEngineMsg);
    FinishedJobMsg::s_Signal.Connect(this, &FarmMirror::OnFinishedJobMsg);
    FinishedWorkMsg::s_Signal.Connect(this, &FarmMirror::OnFinishedWorkMsg);
    FirstWorkStartedMsg::s_Signal.Connect(this, &FarmMirror::OnFirstWorkStartedMsg);
    JobMsg::s_Signal.Connect(this, &FarmMirror::OnJobMsg);
    JobParameterMsg::s_Signal.Connect(this, &FarmMirror::OnJobParameterMsg);
    PoolMsg::s_Signal.Connect(this, &FarmMirror::OnPoolMsg);
    StartEngineInfoMsg::s_Signal.Connect(this, &FarmMirror::OnStartEngineInfoMsg);
    StartJobInfoMsg::s_Signal.Connect(this, &FarmMirror::OnStartJobInfoMsg);
    StartedWorkMsg::s_Signal.Connect(this, &FarmMirror::OnStartedWorkMsg);
    WorkParameterChangedMsg::s_Signal.Connect(this, &FarmMirror::OnWorkParameterMsg);
}

void FarmMirror::Subscribe()
{
    // First, or a change that follows the answer about its job could be missed.
    const auto events = NotifyOnEventMsg::Create();
    for (const UID& type :
         {ChangePoolEvt::TYPE(), DeletePoolEvt::TYPE(), DeletingJobEvt::TYPE(),
          EngineConnectedEvt::TYPE(), FinishedJobEvt::TYPE(), FirstWorkEvt::TYPE(),
          JobParameterChangedEvt::TYPE(), JobUpdatedEvt::TYPE(), NewJobEvt::TYPE(),
          WorkAssignedEvt::TYPE(), WorkStartedEvt::TYPE(), WorkFinishedEvt::TYPE(),
          WorkParameterChangedEvt::TYPE()})
        events->AddID(type);
    Messenger::Send(events);

    Messenger::Send(GetPoolsMsg::Create());

    const auto jobs = GetJobInfoMsg::Create();
    jobs->AddAll();
    jobs->m_Work = true;
    Messenger::Send(jobs);

    const auto engines = GetEngineInfoMsg::Create();
    engines->AddAll();
    Messenger::Send(engines);
}

void FarmMirror::Clear()
{
    m_Names.Exchange({.pools = {}, .engines = {}});
    m_Jobs.Exchange({});
    m_Work.clear();
}

std::shared_ptr<Job> FarmMirror::FindJob(const UID& id) const
{
    return m_Jobs.With([&](const JobTable& jobs) { return Find(jobs, id); }).value_or(nullptr);
}

vector<UID> FarmMirror::GetAllJobs() const
{
    const auto jobs = m_Jobs.Lock();
    const auto ids = std::views::keys(*jobs);
    return {ids.begin(), ids.end()};
}

std::optional<String> FarmMirror::FindEngineName(const UID& id) const
{
    return Find(m_Names.Lock()->engines, id);
}

std::optional<String> FarmMirror::FindPoolName(const UID& id) const
{
    const auto names = m_Names.Lock();
    const std::optional<String> pool = Find(names->pools, id);
    return pool ? pool : Find(names->engines, id);
}

void FarmMirror::OnPoolMsg(const std::shared_ptr<PoolMsg>& message)
{
    for (const auto& [id, name] : message->m_Pools) {
        const bool added = m_Names.Lock()->pools.insert_or_assign(id, name).second;
        LogDebug(added ? "New Pool '" + name + "' " + InBraces(id)
                       : "Pool " + InBraces(id) + " updated to: " + name);
    }
}

void FarmMirror::OnDeletePoolMsg(const std::shared_ptr<DeletePoolMsg>& message)
{
    m_Names.Lock()->pools.erase(message->m_ID);
    LogDebug("Pool " + InBraces(message->m_ID) + " Deleted");
}

void FarmMirror::OnEngineMsg(const std::shared_ptr<EngineMsg>& message)
{
    m_Names.Lock()->engines.insert_or_assign(message->ID(), message->Name());
    LogDebug("New Engine '" + message->Name() + "' " + InBraces(message->ID()));
}

std::shared_ptr<Job> FarmMirror::Store(const std::shared_ptr<Job>& job)
{
    return m_Jobs.With([&](JobTable& jobs) { return std::exchange(jobs[job->ID()], job); });
}

void FarmMirror::OnJobMsg(const std::shared_ptr<JobMsg>& message)
{
    const std::shared_ptr<Job>& job = message->m_Job;
    const std::shared_ptr<Job> before = Store(job);
    LogDebug((before ? "Updated Job: " : "New Job: ") + job->Name());
    if (!m_JobsComplete) {
        // The master does not repeat what it reported while there was no connection.
        if (before && !before->IsFinished() && job->IsFinished())
            m_Report(RuleEvent::Finished, job);
        return;
    }

    m_Report(before ? RuleEvent::Updated : RuleEvent::Created, job);
    if (before)
        ReportPauseChange(before->IsPaused(), job);
}

void FarmMirror::OnJobParameterMsg(const std::shared_ptr<JobParameterMsg>& message)
{
    const std::shared_ptr<Job> job = FindJob(message->m_JobID);
    if (!job) {
        return LogWarning("Received Job parameter changed message for Job we don't know about: "
                          + InBraces(message->m_JobID) + "  (" + message->m_Name + " = "
                          + MaskSecret(message->m_Name, message->m_Value) + ")");
    }

    const bool wasPaused = job->IsPaused();
    job->SetParameter(message->m_Name, message->m_Value);
    LogDebug("Updated Job: " + job->Name());
    m_Report(RuleEvent::Updated, job);
    if (message->m_Name == p_Status)
        ReportPauseChange(wasPaused, job);
}

void FarmMirror::ReportPauseChange(bool wasPaused, const std::shared_ptr<Job>& job) const
{
    if (job->IsPaused() != wasPaused)
        m_Report(wasPaused ? RuleEvent::Resumed : RuleEvent::Paused, job);
}

void FarmMirror::OnFinishedJobMsg(const std::shared_ptr<FinishedJobMsg>& message)
{
    Store(message->m_Job);
    LogDebug("Job Finished: " + message->m_Job->Name());
    m_Report(RuleEvent::Finished, message->m_Job);
}

void FarmMirror::OnDeleteJobMsg(const std::shared_ptr<DeleteJobMsg>& message)
{
    const std::shared_ptr<Job> job =
        m_Jobs.With([&](JobTable& jobs) { return Take(jobs, message->m_JobID); });
    if (!job)
        return LogWarning("Notified of Job deleted that we don't have: "
                          + message->m_JobID.ToString());

    LogDebug("Job Deleted: " + job->Name());
    m_Report(RuleEvent::Deleted, job);
}

void FarmMirror::OnFirstWorkStartedMsg(const std::shared_ptr<FirstWorkStartedMsg>& message)
{
    LogDebug("First Work Started for Job: " + message->m_Job->Name());
    m_Report(RuleEvent::FirstStarted, message->m_Job);
}

void FarmMirror::OnAssignedWorkMsg(const std::shared_ptr<AssignedWorkMsg>& message)
{
    LogDebug("Work '" + message->m_Job->Name() + "'  Assigned");
    m_Report(RuleEvent::WorkAssigned, message->m_Job);
}

void FarmMirror::OnStartedWorkMsg(const std::shared_ptr<StartedWorkMsg>& message)
{
    const bool isNew = m_Work.insert_or_assign(message->m_Job->ID(), message->m_Job).second;
    LogDebug("Work '" + message->m_Job->Name() + "' Started");
    // The master repeats the start when the unit's engine connects again.
    if (m_JobsComplete && isNew)
        m_Report(RuleEvent::WorkStarted, message->m_Job);
}

void FarmMirror::OnWorkParameterMsg(const std::shared_ptr<WorkParameterChangedMsg>& message)
{
    const std::shared_ptr<Job> work = Find(m_Work, message->m_JobID).value_or(nullptr);
    if (!work)
        return;

    work->SetParameter(message->m_Name, message->m_Value);
    m_Report(RuleEvent::WorkChanged, work);
}

void FarmMirror::OnFinishedWorkMsg(const std::shared_ptr<FinishedWorkMsg>& message)
{
    const std::shared_ptr<Job> work = Take(m_Work, message->m_WorkID);
    if (!work)
        return WarnOfUnknownWork(message->m_WorkID, Time::CurrentTime());

    work->SetStatus(message->m_Status);
    LogDebug("Work '" + work->Name() + "' Finished");
    m_Report(RuleEvent::WorkFinished, work);
    // The master aborts units that take too long, for example.
    const bool failed = work->IsFailed() || work->IsCanceled();
    m_Report(failed ? RuleEvent::WorkFailed : RuleEvent::WorkSucceeded, work);
}

void FarmMirror::WarnOfUnknownWork(const UID& id, Time now)
{
    const Time aDay(1, 0, 0, 0, 0);

    std::erase_if(m_UnknownWork, [&](const auto& entry) { return entry.second < now; });
    if (m_UnknownWork.emplace(id, now + aDay).second)
        LogWarning("Notified of work finishing that we don't have: " + id.ToString());
}

}
