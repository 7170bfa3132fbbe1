// The handlers that create and edit jobs.

#include <plonix/clientmessages.h>
#include <plonix/commonvalues.h>
#include <plonix/distributionoptions.h>
#include <plonix/distributornames.h>
#include <plonix/jobevents.h>
#include <plonix/jobfactory.h>
#include <plonix/jobmessages.h>
#include <plonix/mergenames.h>
#include <plonix/parameter.h>
#include <plonix/processnames.h>
#include <plonix/renderjob.h>
#include <plonix/rendernames.h>
#include <plonix/repeatmergedistributor.h>
#include <plonix/stringhelpers.h>
#include <wx/stringtotime.h>
#include <zelk/calltrace.h>
#include <zelk/log.h>

#include "farm/farm.h"
#include "handlers/handlers.h"
#include "lifecycle/answers.h"
#include "lifecycle/eventsenders.h"
#include "lifecycle/jobchanges.h"
#include "lifecycle/jobending.h"

namespace plonix {
namespace {

String JobSenderName(const Client& client)
{
    return NameOf(client, "Lead Master");
}

void ResetRunTimeValues(Job& job)
{
    // A negative time is the submitter's way to keep it regardless of the option.
    if (const Time created = job.Created(); created < Time())
        job.SetCreated(-created);
    else if (Distribution()->resetCreationTime)
        job.SetCreated(Time::CurrentTime());

    for (const char* name : {p_ElapsedProcessTime, p_ElapsedRealTime, p_PeakMemoryUsage})
        job.SetParameter(name, "0");
    job.SetParameter(p_LastError, k_Empty);
    // Its patterns for images have been typed, unless it says that some were detected.
    if (dynamic_cast<const RenderJob*>(&job) && !job.Has(p_DetectedFormats))
        job.Set(p_DetectedFormats, k_Empty);
    job.SetFinishedTime(Time());
    job.Set(p_JobHasBegun, "0");
    if (!job.IsPaused())
        job.SetStatus(JobStatus::Pending);
}

/// Replaces the name of a pool with its ID.
void ConformPool(const Farm& farm, Job& job)
{
    const String pool = job.GetParameterString(p_Pool);
    if (pool.Empty() || UID(pool, /*throwOnError=*/false) || pool == UID::Null.ToString())
        return;

    const String id = farm.pools.Find(pool).ToString();
    job.SetParameter(p_Pool, id);
    LogInfo("Job '" + job.Name() + "' conformed Pool '" + pool + "' to: " + id);
}

String DescribeUnreadableStart(const String& value)
{
    return "\"StartAfter\" must be a time such as 2027/01/31 08:30, and is: " + value;
}

/// The job would start at once. It is not refused, because others may wait for it.
void PauseIfStartIsUnreadable(Job& job)
{
    const String start = job.Get(p_StartAfter);
    if (StringToTime(start))
        return;

    const String reason = DescribeUnreadableStart(start);
    LogWarning("Pausing Job '" + job.Name() + "': " + reason);
    String note = job.Note();
    AppendSeparated(note, "; ", reason);
    job.SetNote(note);
    job.Clear(p_StartAfter);
    job.SetStatus(JobStatus::Paused);
}

template <class Evt>
void TriggerForReceivedJob(const std::shared_ptr<Job>& job)
{
    Evt event;
    event.job = job;
    event.Trigger();
}

/// Returns the names of the values that the job must keep.
vector<const char*> FixedValues(const LockedJob& job)
{
    vector<const char*> names;
    // The status of a job of a single unit does not tell whether that runs while the job is paused.
    if (job.OwnerCount() > 0 || job->GetDistributor().HasBegun(*job)) {
        const auto common = CommonValues(*job);
        names.assign(common.begin(), common.end());
    }
    // The job's status would stay as it is, and the new frames would never be rendered.
    if (job->IsFinished())
        names.insert(names.end(), {p_Range, p_NthFrame});
    return names;
}

/// Gives an edited copy of the job the fixed values back, and returns the names of those that differ.
vector<const char*> RestoreFixedValues(const LockedJob& job, Job& edited)
{
    const Job::RawValuesScope raw;
    const auto differs = [&](const char* name) {
        return edited.GetParameterString(name) != job->GetParameterString(name);
    };
    vector<const char*> fixed = FixedValues(job);
    if (std::ranges::count(fixed, std::string_view(p_Scene)) > 0 && differs(p_Scene))
        fixed.insert(fixed.end(), std::begin(k_ValuesOfScene), std::end(k_ValuesOfScene));

    vector<const char*> restored;
    for (const char* name : fixed) {
        if (!differs(name))
            continue;
        if (job->Has(name))
            edited.Set(name, job->Get(name));
        else
            edited.Clear(name);
        restored.push_back(name);
    }
    return restored;
}

String DescribeFixedValues(const Job& job, const vector<const char*>& names)
{
    String list;
    for (const char* name : names) {
        const auto parameter = JobFactory::GetTypeParameterInfo(job.Type(), name);
        list += (list.Empty() ? "" : ", ") + (parameter ? parameter->GetNiceName() : name);
    }
    return "These values of Job '" + job.Name()
        + "' were not changed, because its work has begun with them: " + list
        + ". A copy of the Job can have the new values.";
}

/// True for a complete job that has no work left. Only a copy of it can run again.
bool StaysComplete(const Job& job)
{
    return job.Status() == JobStatus::Complete && !job.WorkAvailable();
}

/// An edited copy can be older than the beginning or the end of the job, and must not undo that.
void KeepProgress(const Job& job, Job& edited)
{
    edited.Set(p_JobHasBegun, job.Get(p_JobHasBegun));

    const bool hasEnded = job.IsFinished() || job.Status() == RepeatMerge::k_Merging;
    if (!hasEnded || (edited.IsFinished() && !StaysComplete(job)))
        return;

    edited.SetStatus(job.Status());
    edited.SetFinishedTime(job.FinishedTime());
}

/// The client's windows find the job by the message's ID.
void RefuseChange(Farm& farm, const UID& job, const String& reason, const Client& client)
{
    LogWarning(reason);
    const auto message = RequestFailedMsg::Create(reason);
    message->SetSyncID(job);
    Answer(farm, client, message);
}

void UpdateJob(Farm& farm, const std::shared_ptr<Job>& received, const Client& client)
{
    TriggerForReceivedJob<JobUpdatedEvt>(received);

    const UID id = received->ID();
    LockedJob job = farm.jobs.FindAndLock(id);
    if (!job)
        return AnswerJobIsGone(farm, id, client);
    if (job.IsDeleteWhenFinished()) {
        LogWarning("Ignoring update for deleted Job " + job->Name() + " {" + id.ToString() + "}");
        return SendJobTo(farm, job, client);
    }

    const JobEdit edit(job);
    const vector<const char*> refused = RestoreFixedValues(job, *received);
    KeepProgress(*job, *received);
    job.Replace(*received, /*withDistributor=*/false);
    farm.failureStreaks.ResetJob(id); // somebody may have corrected it
    NotifyJob(farm, job, JobUpdatedEvt::TYPE());
    SendJobTo(farm, job, client);
    if (!refused.empty())
        RefuseChange(farm, id, DescribeFixedValues(*job, refused), client);
    edit.Conclude(farm, std::move(job));
}

void AddJob(Farm& farm, const std::shared_ptr<Job>& received, const Client& client)
{
    if (!received->WorkAvailable() && !received->IsFinished()) {
        WarnOfNoWork(*received);
        received->SetFinished();
    }
    TriggerForReceivedJob<NewJobEvt>(received);

    LockedJob job = farm.jobs.InsertNew(received);
    if (!job && farm.jobs.FindPublished(received->ID())) // another thread was faster
        return UpdateJob(farm, received, client);
    if (!job) {
        const String reason = "The Master could not save Job '" + received->Name() + "'";
        LogError(reason + ", and has not accepted it");
        return farm.host.SendTo(client, RequestFailedMsg::Create(reason));
    }

    // Locked since its insertion, so that nobody is told of a unit before its job.
    job.Save(LockedJob::Relay::Yes);
    NotifyJob(farm, job, NewJobEvt::TYPE());
    SendJobTo(farm, job, client);
}

void OnJobMsg(Farm& farm, const std::shared_ptr<JobMsg>& message, const Client& client)
{
    _CallEntry here;

    // A copy, because the sender may be this process and still use its job.
    const std::shared_ptr<Job> job = SDuplicateJob(*message->m_Job, /*copyDistributor=*/true);
    if (!job->ID())
        job->SetID(UID(/*generate=*/true));
    job->Clear(p_JobIsDeleted); // an old copy must not bring back a mark that was removed
    StoreCommonValues(*job);
    const UID id = job->ID();
    const String sender = JobSenderName(client);
    if (const auto held = farm.jobs.FindPublished(id)) {
        LogInfo(sender + " updating Job '" + held->Name() + "' (" + held->TypeString()
                + ") (now named '" + job->Name() + "')");
        ConformPool(farm, *job);
        // An earlier version may have stored such a value, and started the job.
        if (job->Get(p_StartAfter) != held->Get(p_StartAfter))
            PauseIfStartIsUnreadable(*job);
        UpdateJob(farm, job, client);
    } else if (farm.jobs.WasDeletedRecently(id)) {
        LogWarning("Job " + job->Name() + " is deleted, so ignoring its update from " + sender);
        AnswerJobIsGone(farm, id, client);
    } else {
        LogInfo(sender + " sent New Job '" + job->Name() + "' (" + job->TypeString() + ")");
        ResetRunTimeValues(*job);
        NameSlices(*job);
        ConformPool(farm, *job);
        PauseIfStartIsUnreadable(*job);
        AddJob(farm, job, client);
    }
}

/// True for a status that arrives after the end of the job and would undo it.
bool ComesTooLate(const Job& job, const String& name, const String& value)
{
    if (!(name %= p_Status) || !job.IsFinished())
        return false;
    const int status = value.Int();
    return StaysComplete(job) || (status != JobStatus::Pending && !job.IsFinished(status));
}

/// True if workers have deleted images that the job would need to continue.
bool HasLostPasses(const LockedJob& job)
{
    return job->IsFinished() && job.OwnerCount() == 0 && job->WorkAvailable()
        && dynamic_cast<const RepeatMerge::Distributor*>(&job->GetDistributor())
        && job->GetParameterString(p_Repeat).Int() > 1 && job->GetDistributor().HasBegun(*job);
}

/// Returns an empty string if a client may change the parameter.
String ReasonToRefuse(const LockedJob& job, const String& name, const String& value)
{
    const vector<const char*> fixed = FixedValues(job);
    const auto found =
        std::ranges::find_if(fixed, [&](const char* other) { return name %= other; });
    if (found != fixed.end() && value != job->GetParameterString(name))
        return DescribeFixedValues(*job, {*found});
    if ((name %= p_StartAfter) && !StringToTime(value))
        return "Job '" + job->Name() + "' was not changed: " + DescribeUnreadableStart(value);
    if (!(name %= p_Status) || job->IsFinished(value.Int()))
        return {};
    // Its final images could not take in any more passes, and it would never end.
    if (job->Status() == RepeatMerge::k_Merging && value.Int() != RepeatMerge::k_Merging) {
        return "The status of Job '" + job->Name()
            + "' was not changed, because the Job ends once its images are merged";
    }
    if (HasLostPasses(job)) {
        return "Job '" + job->Name()
            + "' cannot continue, because its partial images were deleted when it ended. A copy of "
              "the Job renders them again.";
    }
    return {};
}

void OnJobParameterMsg(Farm& farm, const std::shared_ptr<JobParameterMsg>& message,
                       const Client& client)
{
    _CallEntry here;

    const UID& id = message->m_JobID;
    const String& name = message->m_Name;
    const String& value = message->m_Value;
    if (!farm.jobs.FindPublished(id)) {
        LogWarning(JobSenderName(client) + " updated parameter '" + name + "' = '"
                   + LoggableValue(nullptr, name, value) + "' for Job {" + id.ToString()
                   + "} we don't have");
        return AnswerJobIsGone(farm, id, client);
    }

    const auto echo = JobParameterMsg::Create(id, name, value);
    bool answered = false;
    SendJobParameterEvent(farm, id, name, value, [&](const LockedJob& job) {
        answered = true;
        const bool late = ComesTooLate(*job, name, value);
        const String reason = late ? String() : ReasonToRefuse(job, name, value);
        if (!late && reason.Empty()) {
            farm.failureStreaks.ResetJob(id); // somebody may have corrected it
            Answer(farm, client, echo); // before the change, which can end the job
            return true;
        }
        SendJobTo(farm, job, client);
        if (!reason.Empty())
            RefuseChange(farm, id, reason, client);
        return false;
    });
    if (!answered)
        Answer(farm, client, echo);
}

/// Jobs whose product was unknown can be loaded once it has been installed.
void LoadJobsOfNewProducts(Farm& farm)
{
    if (farm.role < Role::WaitingForClients)
        return;

    const vector<UID> loaded = farm.jobs.Rescan();
    for (const UID& id : loaded)
        AnnounceLoadedJob(farm, id);
    if (farm.role == Role::Dispatching)
        EndAbandonedJobs(farm, loaded);
}

}

void InstallJobHandlers(Farm& farm)
{
    farm.handlers.Add(Route::Primary, OnJobMsg);
    farm.handlers.Add(Route::Primary, OnJobParameterMsg);
    farm.products.OnSaved([&farm] { LoadJobsOfNewProducts(farm); });
}

}
