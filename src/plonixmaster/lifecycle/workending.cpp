// How a unit of work ends.
//
// A result, a stop, a timeout and a veto can coincide; Work::BeginEnding picks one. The unit then
// leaves its engine's record first, and `Work` last, together with its job's owners. An engine that
// reports the unit in between therefore sees that it is ending.

#include <plonix/failures.h>
#include <plonix/jobfactory.h>
#include <plonix/mergenames.h>
#include <plonix/renderjob.h>
#include <plonix/repeatmergedistributor.h>
#include <plonix/sequencedistributor.h>
#include <plonix/workevents.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "base/attempt.h"
#include "base/mastermessages.h"
#include "farm/farm.h"
#include "lifecycle/eventsenders.h"
#include "lifecycle/jobchanges.h"
#include "lifecycle/jobending.h"
#include "lifecycle/lifecycle.h"

namespace plonix {
namespace {

/// Stands in for the record of an engine that has been removed.
Engine EngineOrPlaceholder(const Farm& farm, const UID& id)
{
    if (const auto record = farm.engines.Find(id))
        return *record;

    Engine placeholder;
    placeholder.SetID(id);
    placeholder.SetName(id.ToString());
    return placeholder;
}

/// Sets the unit's note from its result, and adds the result to the engine's history.
void RecordResult(Farm& farm, Job& unit, const UID& engineID)
{
    const bool finished = unit.IsFinished();
    String note;
    if (unit.GetParameter(finished ? p_ImageFile : p_LastError, note))
        unit.SetNote(note);

    const auto engine = farm.engines.Find(engineID);
    if (!engine)
        return;

    String text = (finished ? "Finished " : "Requeue ") + farm.jobs.FindJobName(unit.Parent())
        + ": " + unit.Name() + " - " + unit.StatusAsString();
    if (!finished && !note.Empty())
        text += ": " + note;
    SendEngineHistoryElement(farm, engine, text, unit.Parent());
}

void AnnounceEnd(Farm& farm, const std::shared_ptr<Job>& unit, const Engine& engine,
                 AddHistory history)
{
    const std::shared_ptr<Job> job = farm.jobs.Find(unit->Parent());
    LogStatus("Engine '" + engine.Name() + "' finished work '" + unit->Name() + "' from "
              + (job ? "Job '" + job->Name() + "' with status: " + unit->StatusAsString()
                     : "missing job {" + unit->Parent().ToString() + "}"));

    Attempt("record the end of Work", *unit, [&] {
        if (history == AddHistory::Result)
            RecordResult(farm, *unit, engine.ID());
        if (history != AddHistory::No)
            PushHistoryElement(farm, unit, engine.ID());
    });

    SendWorkFinishedEvent(farm, job, unit, engine);
}

/// Gives an owner's result to the distributor, and returns its value for "WorkFinished".
String ReturnToDistributor(LockedJob& job, Job& unit)
{
    // Distributors ignore a restarted unit and count an orphaned one as finished, on the assumption
    // that it holds no work. An owner does, and has not done it.
    if (unit.Status() == JobStatus::Restarted || unit.Status() == JobStatus::Orphaned)
        unit.SetStatus(JobStatus::Lost);

    const int before = job->Status();
    String progress;
    const bool accounted = Attempt("account for the finished work of Job", *job,
                                   [&] { progress = job.ChildJobFinished(unit); });

    int status = job->Status();
    if (job->IsFinished(before) && (!job->IsFinished() || job.IsDeleteWhenFinished()))
        status = before; // the distributor must not restart a canceled job
    else if (!accounted && !job->IsFinished())
        status = JobStatus::PermanentlyFailed; // nobody will do the unit's work again
    if (status != job->Status()) {
        job->SetStatus(status);
        job.Save(LockedJob::Relay::Yes);
    }
    return progress;
}

/// Lets a render job learn the names of its images from a unit, and find out whether units lack some.
void ReviewImages(Farm& farm, LockedJob& job, Job& unit)
{
    auto* render = dynamic_cast<RenderJob*>(&*job);
    if (render && unit.Status() == JobStatus::Unsuccessful && render->CanGiveUp(unit))
        unit.SetStatus(JobStatus::PermanentlyFailed);
    if (!render || !unit.IsFinished() || job->IsFinished())
        return;

    const auto state = [&] {
        return std::pair(render->Get(p_DetectedFormats), render->PercentDone());
    };
    const auto before = state();
    const FrameSet repeated = render->ReviewCompletedUnit(unit);
    if (repeated.has(FrameRange::Parse(unit.Get(p_SubRange)).first))
        unit.SetStatus(JobStatus::Lost);
    if (!repeated.empty()) {
        farm.jobs.Histories().AddNote(
            job->ID(), repeated,
            p_LastError + String(": Fewer images than others: rendering this again"));
    }
    // Earlier frames may be pending again.
    if (state() == before)
        return;
    job.Save(LockedJob::Relay::Yes);
    NotifyJob(farm, job, JobUpdatedEvt::TYPE()); // also tells the engines which images to expect
}

/// False if another unit, which has ended since, has made some of the frames pending again.
bool AreStillFinished(const LockedJob& job, const String& frames)
{
    const SequenceDistributor* sequence = AsSequence(*job);
    if (!sequence)
        return true;
    FrameSet repeated = sequence->Frames(*job).Unfinished();
    repeated.intersect(FrameSet::Parse(frames));
    return repeated.empty();
}

void CountResult(Farm& farm, const WorkInfo& info, const Job& unit)
{
    const TimePoint now = SteadyClock::now();
    if (unit.Status() == JobStatus::Complete)
        farm.failureStreaks.UnitCompleted(unit, info.engine, info.registered, now);
    if (!unit.IsFailed())
        return;

    Failures::Add(unit, info.engine);
    // That a unit takes too long is only a guess, unlike a renderer that its worker has found idle.
    if (unit.Status() != JobStatus::TimedOut || !info.overtime)
        farm.failureStreaks.UnitFailed(unit, info.engine, info.registered, now);
}

void ApplyResultToJob(Farm& farm, const WorkInfo& info, Job& unit)
{
    LockedJob job = farm.jobs.FindAndLock(unit.Parent());
    if (!job || !job.IsOwner(unit.ID()))
        return;

    // First, so that a failure limit already applies when the work becomes available again.
    CountResult(farm, info, unit);
    Attempt("review the images of Work", unit, [&] { ReviewImages(farm, job, unit); });
    const String progress = ReturnToDistributor(job, unit);
    if (progress.Empty()) {
        return LogStatus("Work: " + unit.Name() + " Job: " + job->Name()
                         + " Distributor finished with empty value");
    }

    job.Unlock();
    SendJobParameterEvent(farm, unit.Parent(), p_WorkFinished, progress,
                          [&](const auto& current) { return AreStillFinished(current, progress); });
}

bool IsWaitingForEngines(const LockedJob& job)
{
    return job.OwnerCount() == 0 && !job->IsFinished() && !job->IsPaused()
        && job->Status() != RepeatMerge::k_Merging;
}

/// Decides how a job continues that has just lost an owner.
void ContinueJob(Farm& farm, LockedJob job)
{
    ResumeIfOnlyMarkedAsStarted(farm, job);
    const bool hasWork = job->WorkAvailable();
    if (IsDone(job)) {
        FinishJob(farm, std::move(job), hasWork ? Validation::Skip : Validation::Run);
    } else if (IsWaitingForEngines(job)) {
        const UID id = job->ID();
        job.Unlock();
        SendJobParameterEvent(farm, id, p_Status, SFormat("%d", JobStatus::Pending),
                              IsWaitingForEngines);
    } else if (job.OwnerCount() > 0 && WouldLog(LogLevel::Debug)) {
        LogDebug("Job " + job->Name() + " (" + job->TypeString() + ") still going: "
                 + (hasWork ? "Still has work to distribute" : "No more packets to distribute"));
    }
}

bool IsMerge(const Job& unit)
{
    return unit.Get(p_WorkType).Int() == static_cast<int>(RepeatMerge::WorkType::Merge);
}

void ForgetUnit(Farm& farm, const Job& unit)
{
    LockedJob job = farm.jobs.FindAndLock(unit.Parent());
    const Time runTime = farm.work.EraseWork(unit.ID(), SteadyClock::now());
    if (!job)
        return;

    const bool wasOwner = job.IsOwner(unit.ID());
    job.RemoveOwner(unit.ID());
    if (WouldLog(LogLevel::Info)) {
        LogInfo("Work '" + unit.Name() + "' completed in " + runTime.FormatSpan() + ". Set Job '"
                + job->Name() + "' average packet time to "
                + farm.jobs.Histories().GetAverageWorkTime(job->ID()).FormatSpan());
    }
    if (wasOwner)
        ContinueJob(farm, std::move(job));
}

/// For the one caller that BeginEnding has chosen.
void FinishEnding(Farm& farm, const WorkInfo& info, int status, AddHistory history)
{
    _CallEntry here;

    // A copy, because a late report can still change the status of the live unit. Copying fails if
    // the product has been replaced with one of an unknown class.
    std::shared_ptr<Job> unit = info.unit;
    Attempt("copy Work", *info.unit,
            [&] { unit = SDuplicateJob(*unit, /*copyDistributor=*/true); });
    unit->SetStatus(status);

    const Engine engine = EngineOrPlaceholder(farm, info.engine);
    Attempt("announce the end of Work", *unit, [&] { AnnounceEnd(farm, unit, engine, history); });
    if (const String gpus = unit->Get(p_GPUs); !gpus.Empty() && gpus.Int() >= 0)
        LogInfo("Engine '" + engine.Name() + "' Releasing GPUs: " + gpus);
    ReleaseBooking(farm, unit->ID(), info.engine);
    Attempt("apply the result of Work", *unit, [&] { ApplyResultToJob(farm, info, *unit); });
    Attempt("continue the Job of Work", *unit, [&] { ForgetUnit(farm, *unit); });
}

void EndZombie(Farm& farm, const WorkInfo& info, int status)
{
    const UID id = info.unit->ID();
    LogDebug("ZOMBIE:  Notifying the engine");
    farm.host.SendToClient(info.engine, StopWorkMsg::Create(id, status, k_ZombieReason));
    if (!farm.IsMirror() && farm.jobs.FindPublished(info.job))
        return FinishEnding(farm, info, status, AddHistory::Yes);

    LogDebug("ZOMBIE:  Notifying the watchers of the event, the parent Job and the engine");
    farm.watchers.Notify({WorkFinishedEvt::TYPE(), info.job, info.engine},
                         FinishedWorkMsg::Create(id, status));
    LogDebug("ZOMBIE:  Forcibly removing the work from this engine");
    ReleaseBooking(farm, id, info.engine);
    LogDebug("ZOMBIE:  Removing any reference to this work");
    farm.work.EraseWork(id, SteadyClock::now());
}

}

bool EndUnit(Farm& farm, const UID& unit, int status, AddHistory history)
{
    const std::optional<WorkInfo> info = farm.work.BeginEnding(unit);
    if (info)
        FinishEnding(farm, *info, status, history);
    return info.has_value();
}

bool ProcessLostWork(Farm& farm, const UID& unit, const UID& engine, int status)
{
    const std::optional<WorkInfo> info = farm.work.Find(unit);
    if (!info || info->engine != engine)
        return false;

    const int reported = info->unit->Status();
    if (info->unit->IsFinished(reported))
        EndUnit(farm, unit, reported, AddHistory::Yes);
    else if (farm.jobs.FindPublished(info->job))
        EndUnit(farm, unit, status, AddHistory::Yes);
    else
        KillZombie(farm, unit, JobStatus::Lost);
    return true;
}

void ReleaseBooking(Farm& farm, const UID& unit, const UID& engineID)
{
    const auto engine = farm.engines.Find(engineID);
    if (!engine)
        return;

    farm.engines.Edit(engine, [&](ClientEngine& record) { return record.DelRunningWork(unit); });
}

void StopUnit(Farm& farm, const UID& unit, int status, const String& reason)
{
    _CallEntry here;

    const std::optional<WorkInfo> info = farm.work.Find(unit);
    const bool keepsImage = status == RepeatMerge::k_Stopped;
    if (info && keepsImage && IsMerge(*info->unit))
        return; // half a merged image would replace its two inputs

    const auto engine = info ? farm.engines.Find(info->engine) : nullptr;
    const int statusWithoutImage = keepsImage ? +JobStatus::Lost : status;
    if (engine && engine->IsUnsent(unit)) {
        EndUnit(farm, unit, statusWithoutImage, AddHistory::Yes);
        return;
    }

    const Client connection = engine ? farm.host.FindClient(info->engine) : nullptr;
    if (!connection)
        return KillZombie(farm, unit, statusWithoutImage);

    LogStatus(reason + " (Work stopped on Engine '" + engine->Name() + "' with status "
              + info->unit->StatusAsString(status) + ")");
    farm.host.SendTo(connection, StopWorkMsg::Create(unit, status, reason));
}

void KillZombie(Farm& farm, const UID& unit, int status)
{
    _CallEntry here;

    if (!farm.host.IsRunning())
        return;

    LogWarning("Possible Zombie work {" + unit.ToString() + "}. Initiating cleanup..."
               + _GetCallStack());
    const bool isKnown = farm.work.Find(unit).has_value();
    const std::optional<WorkInfo> info = farm.work.BeginEnding(unit);
    if (isKnown && !info)
        return; // another thread is ending it

    if (info) {
        EndZombie(farm, *info, status);
    } else {
        LogDebug("ZOMBIE:  Unknown work: notifying the watchers of the event");
        farm.watchers.Notify({WorkFinishedEvt::TYPE()}, FinishedWorkMsg::Create(unit, status));
    }

    // Last, because a mirror needs the unit to apply its final history element.
    if (!farm.IsMirror()) {
        LogDebug("ZOMBIE:  Notifying mirrors");
        farm.masters.Broadcast(MasterKillZombieMsg::Create(unit, status));
    }
}

}
