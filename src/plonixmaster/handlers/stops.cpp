// The handlers that delete jobs, stop their work and reset their failures.

#include <plonix/clientmessages.h>
#include <plonix/dispatchmessages.h>
#include <plonix/failures.h>
#include <plonix/workmessages.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "farm/farm.h"
#include "handlers/handlers.h"
#include "lifecycle/answers.h"
#include "lifecycle/eventsenders.h"
#include "lifecycle/jobending.h"
#include "lifecycle/lifecycle.h"

namespace plonix {
namespace {

void MarkDeleted(LockedJob& job)
{
    if (!job->IsFinished()) {
        LogInfo("  Job '" + job->Name() + "' was not done: marked as Canceled");
        job->SetStatus(JobStatus::PermanentlyCanceled);
    }
    job->Set(p_JobIsDeleted, "1");
    job->Set(p_JobHasBegun, "0"); // it can be revived
    job.DeleteWhenFinished();
    job.Save(LockedJob::Relay::Yes);
}

void StopWorkOfDeletedJob(Farm& farm, const WorkInfo& info, const String& jobName)
{
    LogInfo("  Stopping outstanding Work '" + info.unit->Name() + "' from Job '" + jobName
            + "' being deleted");
    const UID unit = info.unit->ID();
    if (const Client engine = farm.host.FindClient(info.engine)) {
        farm.host.SendTo(
            engine, StopWorkMsg::Create(unit, JobStatus::PermanentlyCanceled, "Job was deleted"));
    } else {
        KillZombie(farm, unit, JobStatus::Lost);
    }
}

void LogWaitForWork(const Farm& farm, const vector<WorkInfo>& units, const String& jobName)
{
    String line =
        SFormat("  Waiting for %zu outstanding Work to finish to delete Job: ", units.size())
        + jobName;
    for (const WorkInfo& info : units) {
        line += "\n    " + info.unit->ID().ToString() + ": " + info.unit->Name() + " on "
            + info.engine.ToString();
        if (const auto engine = farm.engines.Find(info.engine))
            line += ": " + engine->Name();
    }
    LogInfo(line);
}

void OnDeleteJobMsg(Farm& farm, const std::shared_ptr<DeleteJobMsg>& message, const Client& client)
{
    _CallEntry here;

    const UID& id = message->m_JobID;
    LockedJob job = farm.jobs.FindAndLock(id);
    if (!job) {
        LogInfo(NameOf(client) + " asked to delete Job {" + id.ToString()
                + "} that cannot be found");
        return AnswerJobIsGone(farm, id, client);
    }

    const String name = job->Name();
    LogStatus(NameOf(client) + " asked to delete Job '" + name + "' {" + id.ToString() + "}");
    // Units that engines report after a restart of the master are stopped from now on.
    if (message->m_Immediately && job.EndWaitForEngines() && IsDone(job))
        return FinishJob(farm, std::move(job), Validation::Skip);

    if (!message->m_Immediately && farm.role == Role::WaitingForClients && !job->IsFinished())
        job.AwaitEngines();

    const bool hasOwners = job.OwnerCount() > 0;
    if (!hasOwners && job.IsDeleteWhenFinished())
        return; // another thread is deleting it

    const bool wasFinished = job->IsFinished();
    MarkDeleted(job);
    const vector<WorkInfo> units = farm.work.UnitsOfJob(id);
    job.Unlock();
    SendJobUpdatedEvent(farm, id);

    // With owners, the end of the last one deletes the job.
    if (!hasOwners) {
        LogInfo("  No oustanding work for Job '" + name + "': deleting now");
        if (!wasFinished)
            SendJobFinishedEvent(farm, id);
        SendJobDeletedEvent(farm, id);
    } else if (message->m_Immediately) {
        for (const WorkInfo& info : units)
            StopWorkOfDeletedJob(farm, info, name);
    } else {
        LogWaitForWork(farm, units, name);
    }
}

void OnStopWorkMsg(Farm& farm, const std::shared_ptr<StopWorkMsg>& message, const Client&)
{
    StopUnit(farm, message->m_ID, message->m_Status, message->m_Reason);
}

void OnStopAllWorkMsg(Farm& farm, const std::shared_ptr<StopAllWorkMsg>& message, const Client&)
{
    for (const WorkInfo& info : farm.work.UnitsOfJob(message->m_ID))
        StopUnit(farm, info.unit->ID(), message->m_Status, message->m_Reason);
}

void OnUsurpWorkMsg(Farm& farm, const std::shared_ptr<UsurpWorkMsg>& message, const Client& client)
{
    const int priority = message->m_Priority;
    const String reason =
        NameOf(client) + SFormat(" requested to usurp jobs lower than %d", priority);
    for (const WorkInfo& info : farm.work.GetAll()) {
        // The unit's own value is the priority that its job had at dispatch.
        const auto job = farm.jobs.FindPublished(info.job);
        if ((job ? *job : *info.unit).Priority() < priority)
            StopUnit(farm, info.unit->ID(), JobStatus::UserAborted, reason);
    }
}

void OnResetJobFailuresMsg(Farm& farm, const std::shared_ptr<ResetJobFailuresMsg>& message,
                           const Client& client)
{
    const UID& job = message->m_ID;
    const vector<UID> engines = Failures::EnginesFailedOnJob(job);
    Failures::ResetJobFailures(job);
    farm.failureStreaks.ResetJob(job);

    farm.watchers.Notify({job}, message);
    for (const UID& engine : engines)
        farm.watchers.Notify({engine}, message);
    farm.watchers.Notify({ResetJobFailuresMsg::TYPE()}, message);
    farm.masters.Update(message);
    LogDebug(NameOf(client) + " reset failure counts for Job: " + farm.jobs.FindJobName(job));
}

}

void InstallStopHandlers(Farm& farm)
{
    farm.handlers.Add(Route::Primary, OnDeleteJobMsg);
    farm.handlers.Add(Route::Primary, OnStopWorkMsg);
    farm.handlers.Add(Route::Primary, OnStopAllWorkMsg);
    farm.handlers.Add(Route::Primary, OnUsurpWorkMsg);
    farm.handlers.Add(Route::Primary, OnResetJobFailuresMsg);
}

}
