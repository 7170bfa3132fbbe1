#include "farm/joblist.h"

#include <unordered_map>

#include <plonix/job.h>
#include <plonix/jobevents.h>
#include <plonix/workmessages.h>
#include <zelk/guarded.h>
#include <zelk/log.h>

#include "farm/changefeed.h"
#include "farm/farmstatus.h"
#include "farm/jobinfo.h"
#include "farm/submission.h"
#include "farm/watcher.h"
#include "farm/worklist.h"

namespace plonix {
namespace {

struct JobState {
    std::unordered_map<UID, std::shared_ptr<JobInfo>> jobs;
    /// The records that windows still showed when the collection was cleared.
    std::unordered_map<UID, std::weak_ptr<JobInfo>> shown;
    uint64 finished = 0;
    uint64 report = 0;
    ChangeFeed changes;

    /// The same jobs, for other threads.
    SharedGuarded<map<UID, std::shared_ptr<Job>>> shared;
};

JobState& GetJobState()
{
    static auto& state = *new JobState;
    return state;
}

template <class Evt>
void TriggerJobEvent(const std::shared_ptr<Job>& job)
{
    Evt event;
    event.job = job;
    event.Trigger();
}

}

std::shared_ptr<JobInfo> JobList::FindJobInfo(const UID& id)
{
    const auto& jobs = GetJobState().jobs;
    const auto found = jobs.find(id);
    return found == jobs.end() ? nullptr : found->second;
}

std::shared_ptr<Job> JobList::GetJobA(const UID& id)
{
    const auto jobs = GetJobState().shared.Read();
    const auto found = jobs->find(id);
    return found == jobs->end() ? nullptr : found->second;
}

vector<UID> JobList::GetAllJobs()
{
    const auto jobs = GetJobState().shared.Read();
    vector<UID> ids;
    ids.reserve(jobs->size());
    for (const auto& [id, job] : *jobs)
        ids.push_back(id);
    return ids;
}

vector<std::shared_ptr<JobInfo>> JobList::GetAllJobInfos()
{
    vector<std::shared_ptr<JobInfo>> infos;
    infos.reserve(GetJobState().jobs.size());
    for (const auto& [id, info] : GetJobState().jobs)
        infos.push_back(info);
    return infos;
}

vector<UID> JobList::GetFinishedIDs()
{
    vector<UID> ids;
    for (const auto& [id, info] : GetJobState().jobs) {
        if (info->m_Finished)
            ids.push_back(id);
    }
    return ids;
}

JobList::Counts JobList::GetCounts()
{
    const JobState& state = GetJobState();
    return {.total = state.jobs.size(),
            .active = WorkList::GetActiveJobCount(),
            .finished = state.finished};
}

ChangeFeed& JobList::Changes()
{
    return GetJobState().changes;
}

void JobList::InsertJob(const std::shared_ptr<Job>& job, bool withStatus)
{
    JobState& state = GetJobState();
    const UID id = job->ID();
    std::shared_ptr<JobInfo>& info = state.jobs[id];
    const bool isNew = !info;
    if (const auto shown = state.shown.extract(id))
        info = shown.mapped().lock();
    if (info)
        info->m_Job->Copy(*job, withStatus);
    else
        info = std::make_shared<JobInfo>(job);
    if (isNew)
        state.shared.Lock()->emplace(id, info->m_Job);
    info->m_Report = state.report;
    Submissions::OnJobReported(id);
    RefreshJob(id);

    if (WouldLog(LogLevel::Debug)) {
        LogDebug((isNew ? "Notified of new Job: " : "Notified of change to existing Job: ")
                 + job->Name());
    }
    if (isNew)
        TriggerJobEvent<NewJobEvt>(job);
    else
        TriggerJobEvent<JobUpdatedEvt>(job);
}

bool JobList::UpdateJob(const UID& id, const String& name, const String& value)
{
    const std::shared_ptr<JobInfo> info = FindJobInfo(id);
    if (!info)
        return false;

    const bool accepted = info->m_Job->SetParameter(name, value);
    RefreshJob(id);
    if (accepted) {
        if (WouldLog(LogLevel::Debug))
            LogDebug("Notified of change to existing Job: " + info->m_Job->Name());
        TriggerJobEvent<JobUpdatedEvt>(info->m_Job);
    }
    return true;
}

void JobList::RemoveJob(const UID& id)
{
    JobState& state = GetJobState();
    const std::shared_ptr<JobInfo> info = FindJobInfo(id);
    if (!info)
        return;

    state.jobs.erase(id);
    state.shared.Lock()->erase(id);
    if (info->m_Finished)
        --state.finished;
    LogInfo("Removing Job: " + info->m_Job->Name());
    RefreshJob(id);
    TriggerJobEvent<DeletingJobEvt>(info->m_Job);
}

void JobList::RefreshJob(const UID& id)
{
    JobState& state = GetJobState();
    if (const std::shared_ptr<JobInfo> info = FindJobInfo(id)) {
        info->m_Type = info->m_Job->Type();
        const bool finished = info->m_Job->IsFinished();
        state.finished += finished - std::exchange(info->m_Finished, finished);
    }
    FarmStatus::MarkChanged(FarmStatus::Jobs);
    state.changes.Mark(id);
    if (WorkList::GetJobCurrentCount(id) > 0)
        WorkList::Changes().Mark(id); // its units show values of the job
    JobWatcher::MarkChanged(id);
}

void JobList::SetHistory(const UID& id, JobHistory& history)
{
    const std::shared_ptr<JobInfo> info = FindJobInfo(id);
    if (!info || !info->IsHistoryKept())
        return;

    LogStatus("Received full history for Job:  {" + id.ToString() + "}  " + info->m_Job->Name());
    info->m_History.Swap(history);
    info->m_HasHistory = true;
    info->m_HistoryLog = {.version = info->m_HistoryLog.version + 1, .changedWork = {}};
    JobWatcher::MarkChanged(id);
}

void JobList::AppendHistory(const WorkHistoryElementMsg& message)
{
    // A history that has been requested but has not arrived will contain the record.
    const std::shared_ptr<JobInfo> info = FindJobInfo(message.m_JobID);
    if (!info || !info->m_HasHistory)
        return;

    info->m_History.Append(*info->m_Job, message.m_Name, message.m_WorkID, message.m_EngineID,
                           message);
    info->m_HistoryLog.changedWork.push_back(message.m_WorkID);
    JobWatcher::MarkChanged(message.m_JobID);
}

void JobList::Clear()
{
    JobState& state = GetJobState();
    for (const auto& [id, info] : state.jobs) {
        info->m_Finished = false;
        if (info.use_count() > 1)
            state.shown.insert_or_assign(id, info);
    }
    state.jobs.clear();
    state.shared.Exchange({});
    state.finished = 0;
    state.changes.MarkAll();
    FarmStatus::MarkChanged(FarmStatus::Jobs);
}

void JobList::BeginReport()
{
    ++GetJobState().report;
}

void JobList::EndReport()
{
    for (const std::shared_ptr<JobInfo>& info : GetAllJobInfos()) {
        if (info->m_Report != GetJobState().report)
            RemoveJob(info->ID());
    }
}

void JobList::RenewHistories()
{
    for (const auto& [id, info] : GetJobState().jobs) {
        if (info->m_HistoryHolds > 0)
            info->RequestHistory();
        else if (info->IsHistoryKept())
            info->DropHistory();
    }
}

}
