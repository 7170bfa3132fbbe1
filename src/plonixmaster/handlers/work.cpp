// The handlers of what engines report about their units of work.

#include <plonix/jobevents.h>
#include <plonix/processnames.h>
#include <zelk/calltrace.h>
#include <zelk/log.h>

#include "base/attempt.h"
#include "base/mastermessages.h"
#include "farm/farm.h"
#include "handlers/handlers.h"
#include "lifecycle/answers.h"
#include "lifecycle/eventsenders.h"
#include "lifecycle/jobchanges.h"
#include "lifecycle/lifecycle.h"

namespace plonix {
namespace {

std::shared_ptr<ClientEngine> FindSendingEngine(const Farm& farm, const Client& client)
{
    return client ? farm.engines.Find(client->ID()) : nullptr;
}

void OnProcessingWorkMsg(Farm& farm, const std::shared_ptr<ProcessingWorkMsg>& message,
                         const Client& client)
{
    _CallEntry here;

    const UID& id = message->m_WorkID;
    const std::optional<WorkInfo> info = farm.work.Find(id);
    if (!info || farm.work.IsEnding(id)) {
        LogWarning("Engine '" + NameOf(client) + "' says it started work on Work '" + id.ToString()
                   + "', but we have no record of it. Asking Engine to abort");
        Answer(farm, client, StopWorkMsg::Create(id, JobStatus::Orphaned, k_ZombieReason));
    } else if (!farm.jobs.FindPublished(info->job)) {
        LogWarning("Engine " + NameOf(client) + " says it started work on Work "
                   + info->unit->Name() + " but cannot find parent job {" + info->job.ToString()
                   + "}");
    } else if (const auto engine = FindSendingEngine(farm, client)) {
        return WorkStartReported(farm, *info, engine, message->m_Status);
    } else {
        LogWarning("Engine " + NameOf(client) + " cannot find full engine data!");
    }
    KillZombie(farm, id, JobStatus::Orphaned);
}

/// Replaces the host, under which only the engine itself may be known, with the engine's address.
String ReachableOutputPeer(const String& peer, const Client& client)
{
    const size_t colon = std::string_view(peer).rfind(':');
    return client->AddressAsString()
        + std::string_view(peer).substr(colon == std::string_view::npos ? 0 : colon);
}

void OnWorkParameterChangedMsg(Farm& farm, const std::shared_ptr<WorkParameterChangedMsg>& message,
                               const Client& client)
{
    _CallEntry here;

    const UID& id = message->m_JobID;
    const String& name = message->m_Name;
    const String& value = message->m_Value;
    const std::optional<WorkInfo> info = farm.work.Find(id);
    if (WouldLog(LogLevel::Debug)) {
        LogDebug(NameOf(client) + " sent work parameter change for "
                 + (info ? farm.jobs.FindJobName(info->job) + " : " + info->unit->Name()
                         : "unknown work {" + id.ToString() + "}")
                 + " [" + name
                 + "] = " + LoggableValue(info ? info->unit.get() : nullptr, name, value));
    }
    if (!info)
        return;

    const auto engine = farm.engines.Find(info->engine);
    if (!engine)
        return KillZombie(farm, id, JobStatus::Lost);

    // The master's own event commands report too, before the engine has received the unit.
    if (client && client->ID() == info->engine)
        engine->DelPendingWork(id);
    WorkParameterChanged(farm, id, name,
                         client && (name %= p_OutputPeer) ? ReachableOutputPeer(value, client)
                                                          : value);
}

void OnFinishedWorkMsg(Farm& farm, const std::shared_ptr<FinishedWorkMsg>& message,
                       const Client& client)
{
    _CallEntry here;

    const UID& id = message->m_WorkID;
    const int status = message->m_Status;
    const std::optional<WorkInfo> info = farm.work.Find(id);
    if (info && farm.jobs.FindPublished(info->job) && FindSendingEngine(farm, client)) {
        if (EngineFinishedWork(farm, id, status, AddHistory::Result))
            return; // the engine watches itself, so it has been told
    } else {
        if (status != JobStatus::Orphaned)
            LogError(NameOf(client) + " sent FinishedWorkMsg for unknown work: " + id.ToString());
        KillZombie(farm, id, JobStatus::Orphaned);
    }

    // A worker resends its result until it comes back.
    Answer(farm, client, FinishedWorkMsg::Create(id, status));
}

/// Lets the event handlers and the unit refuse or rewrite the change, and applies and announces it.
bool SendWorkParameterEvent(Farm& farm, const std::shared_ptr<Job>& unit, String& name,
                            String& value)
{
    WorkParameterChangedEvt event;
    event.job = unit;
    event.name = name;
    event.value = value;
    event.Trigger();
    if (!event.allow) {
        LogInfo("An event handler did not allow Work '" + unit->Name()
                + "' to update parameter: " + name);
        return false;
    }

    const bool isIdentity = (event.name %= p_ID) || (event.name %= p_Parent);
    if (isIdentity || !unit->SetParameter(event.name, event.value)) {
        LogInfo("Work '" + unit->Name() + "' denied updating parameter: " + name);
        return false;
    }

    name = event.name;
    value = event.value;
    const std::initializer_list<UID> keys = {WorkParameterChangedEvt::TYPE(), unit->Parent()};
    if (farm.watchers.IsWatched(keys))
        farm.watchers.Notify(keys, WorkParameterChangedMsg::Create(unit->ID(), name, value));
    return true;
}

/// A mirror has no owners, and receives the changed job from the primary instead.
void ApplyWorkParameterToJob(Farm& farm, const Job& unit, const String& name, const String& value)
{
    LockedJob job = farm.jobs.FindAndLock(unit.Parent());
    if (!job || !job.IsOwner(unit.ID()))
        return;

    const String changed = job.ModifyChildParameter(unit, name, value);
    if (changed.Empty())
        return;

    LogDebug("Work parameter '" + name + "' caused a change in the parent Job: " + job->Name());
    NotifyJobParameter(farm, *job, JobParameterChangedEvt::TYPE(), changed,
                       job->GetParameterString(changed));
}

}

void WorkStartReported(Farm& farm, const WorkInfo& info,
                       const std::shared_ptr<ClientEngine>& engine, int status)
{
    const std::shared_ptr<Job>& unit = info.unit;
    const UID id = unit->ID();
    const bool started = unit->IsStarted(status);
    engine->DelPendingWork(id);
    unit->SetStatus(status);
    if (started)
        unit->SetNote(String::Null);
    farm.work.UpdateMirrorsWork(*unit);

    const std::shared_ptr<Job> job = farm.jobs.Find(info.job);
    Attempt("announce the start of Work", *unit, [&] {
        SendWorkStartedEvent(farm, job, unit, *engine);
        PushHistoryElement(farm, unit, engine->ID());
    });
    const String jobName = farm.jobs.FindJobName(info.job);
    const String label = jobName + ": " + unit->Name();
    SendEngineHistoryElement(farm, engine, "Started work: " + label, info.job);
    if (WouldLog(LogLevel::Info)) {
        LogInfo("Engine '" + engine->Name() + "' has" + (started ? " " : " NOT ") + "started work '"
                + unit->Name() + "' from Job '" + jobName + "' (" + unit->TypeString() + ")");
    }
    if (!started) {
        EngineFinishedWork(farm, id, status, AddHistory::No);
        return;
    }

    farm.work.WorkStarted(id, Time::CurrentTime());
    {
        const auto lock = engine->Lock();
        engine->PushHistoryElement({Time::CurrentTime(), info.job, "Started " + label});
        farm.engines.Save(engine, Engines::Change::HistoryOnly);
    }
    MarkJobInProgress(farm, info.job, id);
}

void WorkParameterChanged(Farm& farm, const UID& id, String name, String value)
{
    const std::optional<WorkInfo> info = farm.work.Find(id);
    if (!info || !SendWorkParameterEvent(farm, info->unit, name, value))
        return;

    Job& unit = *info->unit;
    if (WouldLog(LogLevel::Debug)) {
        LogDebug("Job '" + farm.jobs.FindJobName(info->job) + "' Work '" + unit.Name()
                 + "' updated parameter [ " + name + " ] = " + LoggableValue(&unit, name, value));
    }
    // A failed event command reports its error after it has marked the unit as unsuccessful.
    if (unit.IsStarted())
        unit.SetStatus(JobStatus::Changed);
    farm.work.UpdateMirrorsWorkParameter(id, name, value);
    if (!farm.IsMirror())
        PushHistoryElement(farm, info->unit, info->engine);
    ApplyWorkParameterToJob(farm, unit, name, value);
}

void InstallWorkHandlers(Farm& farm)
{
    farm.handlers.Add(Route::Primary, OnProcessingWorkMsg);
    farm.handlers.Add(Route::Primary, OnWorkParameterChangedMsg);
    farm.handlers.Add(Route::Primary, OnFinishedWorkMsg);
    farm.handlers.AddMirrorUpdate(+[](Farm& farm, const MasterKillZombieMsg& message) {
        KillZombie(farm, message.m_WorkID, message.m_Status);
    });
}

}
