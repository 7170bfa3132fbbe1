#include "lifecycle/jobending.h"

#include <plonix/distributionoptions.h>
#include <plonix/jobevents.h>
#include <plonix/mergenames.h>
#include <plonix/repeatmergedistributor.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "base/attempt.h"
#include "farm/farm.h"
#include "lifecycle/eventsenders.h"

namespace plonix {
namespace {

bool PassesValidation(Farm& farm, const UID& id)
{
    ValidateJobEvt event(farm.jobs.Find(id));
    if (!event.job)
        return true;

    const String name = event.job->Name();
    LogDebug("Job " + name + " all work completed ... running validation");
    if (Attempt("validate Job", *event.job, [&] { event.Trigger(); }) && event.valid)
        return true;

    LogWarning("Job " + name + " failed validation");
    return false;
}

void MarkFinished(LockedJob& job)
{
    LogStatus(":::FINISHED::: Job '" + job->Name() + "' (" + job->TypeString() + ") "
              + job->ID().ToString() + "\n\tFinal status: " + job->StatusAsString()
              + SFormat(" - %d", job->Status())
              + (job->WorkAvailable() ? "" : " (No more work available)")
              + (job->IsFinished() ? " (Job status already set to finished)" : ""));

    job->Set(p_JobIsPaused, job->IsPaused() ? "1" : "0");
    job->Set(p_JobHasBegun, "0"); // it begins anew if somebody continues it
    if (!job->IsFinished())
        job->SetFinished();
    job.Save(LockedJob::Relay::Yes);
}

bool DispositionIsToDelete(const Job& job)
{
    const auto options = Distribution();
    const int disposition = job.FinishDisposition();
    return disposition == 1
        || (disposition == -1 && options->autoDelete && options->deleteAfter <= 0);
}

}

bool IsDone(const LockedJob& job)
{
    return job.OwnerCount() == 0 && (job->IsFinished() || !job->WorkAvailable());
}

void ResumeIfOnlyMarkedAsStarted(Farm& farm, LockedJob& job)
{
    if (!job->IsStarted() || !IsDone(job))
        return;

    const int status = job->Status();
    job->SetStatus(JobStatus::Pending);
    if (!job->WorkAvailable())
        return job->SetStatus(status);

    job.Save(LockedJob::Relay::Yes);
    NotifyJob(farm, job, JobUpdatedEvt::TYPE());
}

void FinishJob(Farm& farm, LockedJob job, Validation validation)
{
    _CallEntry here;

    const UID id = job->ID();
    const bool deletedByUser = job.IsDeleteWhenFinished();
    if (validation == Validation::Run && job->Status() != RepeatMerge::k_Merging) {
        job.Unlock();
        const bool valid = PassesValidation(farm, id);
        job = farm.jobs.FindAndLock(id);
        // Whoever has reopened or deleted the job in the meantime is now responsible for it.
        if (!job || !IsDone(job) || job.IsDeleteWhenFinished() != deletedByUser)
            return;
        if (!valid && !deletedByUser) {
            job->SetStatus(JobStatus::PermanentlyFailed);
            job.Save(LockedJob::Relay::Yes);
        }
    }
    if (!job.ClaimFinish() && !deletedByUser)
        return LogWarning(job->Name() + " already being processed for job finish");

    MarkFinished(job);
    const bool deleteNow = deletedByUser || DispositionIsToDelete(*job);
    if (deleteNow)
        job.DeleteWhenFinished();
    job.Unlock();

    SendJobFinishedEvent(farm, id);
    if (deleteNow)
        SendJobDeletedEvent(farm, id);
}

void EndAbandonedJobs(Farm& farm, const vector<UID>& loaded)
{
    for (const UID& id : loaded) {
        LockedJob job = farm.jobs.FindAndLock(id);
        if (!job || !job.EndWaitForEngines() || !IsDone(job))
            continue;

        LogStatus("No engine works on the "
                  + String(job.IsDeleteWhenFinished() ? "deleted" : "stopped") + " Job '"
                  + job->Name() + "': ending it now");
        FinishJob(farm, std::move(job), Validation::Skip);
    }
}

void GiveUpLostImages(Farm& farm, const std::function<bool(const UID& engine)>& isGone)
{
    for (const UID& id : farm.jobs.GetAllJobs()) {
        const auto published = farm.jobs.FindPublished(id);
        if (!published || published->Status() != RepeatMerge::k_Merging)
            continue;

        LockedJob job = farm.jobs.FindAndLock(id);
        if (!job || job->Status() != RepeatMerge::k_Merging)
            continue;
        auto* distributor = dynamic_cast<RepeatMerge::Distributor*>(&job->GetDistributor());
        if (!distributor || !distributor->RemoveImagesOf(isGone))
            continue;

        LogWarning(
            "Job '" + job->Name()
            + "' is merged without the images of Engines that have been offline for too long");
        job.Save(LockedJob::Relay::Yes);
        if (IsDone(job))
            FinishJob(farm, std::move(job), Validation::Skip);
    }
}

}
