#include "lifecycle/jobchanges.h"

#include <plonix/distributornames.h>
#include <plonix/jobevents.h>
#include <plonix/jobfactory.h>
#include <plonix/jobmessages.h>
#include <plonix/mergenames.h>
#include <plonix/parameter.h>
#include <plonix/secrets.h>
#include <plonix/singledistributor.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "farm/farm.h"
#include "lifecycle/eventsenders.h"
#include "lifecycle/jobending.h"

namespace plonix {
namespace {

template <class Evt>
bool HandlersAllow(const std::shared_ptr<Job>& job, const String& name, const String& value)
{
    Evt event;
    event.job = job;
    event.name = name;
    event.value = value;
    event.Trigger();
    return event.allow;
}

void LogIgnoredUpdate(const Job& job, const String& name, const char* reason)
{
    LogWarning("Job '" + job.Name() + "' ignored update for parameter '" + name + "': " + reason);
}

void ApplyJobParameter(Farm& farm, LockedJob& job, const UID& eventType, const String& name,
                       const String& value)
{
    String stored = value;
    if (!job.ModifyParameter(name, stored))
        return LogIgnoredUpdate(*job, name, "The Job did not accept the parameter");

    if (WouldLog(LogLevel::Info)) {
        LogInfo("Updated Job '" + job->Name() + "' ('" + name + "' = '"
                + LoggableValue(&*job, name, stored) + "')"
                + (stored == value ? "" : " expanded from: " + LoggableValue(&*job, name, value)));
    }
    NotifyJobParameter(farm, *job, eventType, name, stored);
    if (name %= p_Range) {
        // The distributor knows which frame the image numbers are counted from, and copies of the
        // job cannot tell that from the new range.
        job.Save(LockedJob::Relay::Yes);
        NotifyJob(farm, job, JobUpdatedEvt::TYPE());
    }
}

/// Otherwise a resumed job of a single unit would start it a second time.
void ContinueSingleUnit(Farm& farm, LockedJob& job)
{
    if (job->Status() != JobStatus::Pending || job.OwnerCount() == 0
        || !dynamic_cast<const SingleDistributor*>(&job->GetDistributor()))
        return;

    job->SetStatus(JobStatus::InProgress);
    job.Save(LockedJob::Relay::Yes);
    NotifyJob(farm, job, JobUpdatedEvt::TYPE());
}

/// The next end would keep it, and the job could be deleted at once.
void ForgetFinishedTime(Farm& farm, LockedJob& job)
{
    if (!job->FinishedTime())
        return;

    job->SetFinishedTime(Time());
    job.Save(LockedJob::Relay::Yes);
    NotifyJobParameter(farm, *job, JobParameterChangedEvt::TYPE(), p_FinishedTime,
                       job->GetParameterString(p_FinishedTime));
}

}

JobEdit::JobEdit(const LockedJob& job) : m_WasFinished(job->IsFinished()), m_WasDone(IsDone(job)) {}

void JobEdit::Conclude(Farm& farm, LockedJob job) const
{
    // A mirror applies the primary's result instead.
    if (farm.IsMirror())
        return;

    // The engines have not reported yet which passes they have.
    if (farm.role == Role::WaitingForClients && job->Status() == RepeatMerge::k_Merging)
        job.AwaitEngines();

    ContinueSingleUnit(farm, job);
    ResumeIfOnlyMarkedAsStarted(farm, job);
    const bool finished = job->IsFinished();
    if (m_WasFinished && !finished)
        ForgetFinishedTime(farm, job);
    if (!IsDone(job) || (m_WasDone && m_WasFinished == finished))
        return;

    if (!finished)
        WarnOfNoWork(*job);
    FinishJob(farm, std::move(job), finished ? Validation::Skip : Validation::Run);
}

void WarnOfNoWork(const Job& job)
{
    LogWarning("Job '" + job.Name()
               + "' has no work available, but is not marked as finished: marking as finished now");
}

void SendJobParameterEvent(Farm& farm, const UID& id, const String& name, const String& value,
                           const JobCondition& condition)
{
    _CallEntry here;

    const std::shared_ptr<Job> copy = farm.jobs.Find(id);
    if (!copy)
        return;

    const bool isProgress = name %= p_WorkFinished;
    if (!(isProgress ? HandlersAllow<WorkFinishedParameterEvt>(copy, name, value)
                     : HandlersAllow<JobParameterChangedEvt>(copy, name, value)))
        return LogIgnoredUpdate(*copy, name, "An event handler denied the change");

    LockedJob job = farm.jobs.FindAndLock(id);
    if (job && condition && !condition(job))
        return;
    if (!job || (job.IsDeleteWhenFinished() && !isProgress)) {
        return LogWarning("Ignoring updated parameter '" + name + "' = '"
                          + LoggableValue(copy.get(), name, value) + "' for deleted Job "
                          + copy->Name() + " {" + id.ToString() + "}");
    }

    const JobEdit edit(job);
    ApplyJobParameter(
        farm, job, isProgress ? WorkFinishedParameterEvt::TYPE() : JobParameterChangedEvt::TYPE(),
        name, value);
    edit.Conclude(farm, std::move(job));
}

void MarkJobInProgress(Farm& farm, const UID& id, const UID& unit)
{
    const auto published = farm.jobs.FindPublished(id);
    if (!published || published->Status() != JobStatus::Pending)
        return;

    SendJobParameterEvent(farm, id, p_Status, SFormat("%d", JobStatus::InProgress),
                          [&](const LockedJob& job) {
                              return job->Status() == JobStatus::Pending && job.IsOwner(unit);
                          });
}

void NotifyJobParameter(Farm& farm, const Job& job, const UID& eventType, const String& name,
                        const String& value)
{
    const UID id = job.ID();
    if (!farm.watchers.IsWatched({eventType, id}))
        return;

    // Engines discard these, and there are several for each unit.
    const auto parameter = JobFactory::GetTypeParameterInfo(job.Type(), name);
    const bool skipEngines = !parameter || parameter->HasNoParentUpdate();
    farm.watchers.Notify({eventType, id}, JobParameterMsg::Create(id, name, value),
                         skipEngines ? Watchers::Engines::Skip : Watchers::Engines::Include);
}

String LoggableValue(const Job* job, const String& name, const String& value)
{
    if (job)
        return MaskSecret(name, value, JobFactory::GetProduct(job->Type()).get());
    return IsSecretInAnyProduct(name) ? k_SecretMask : value;
}

void UpdatePerEngineJobs(Farm& farm, const char* change, const UID& engine)
{
    for (const UID& id : farm.jobs.GetPerEngineJobs()) {
        LockedJob job = farm.jobs.FindAndLock(id);
        if (!job || job->IsFinished())
            continue;

        const JobEdit edit(job);
        job->SetParameter(change, engine.ToString());
        job.Save(LockedJob::Relay::Yes);
        edit.Conclude(farm, std::move(job));
    }
}

}
