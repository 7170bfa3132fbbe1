// What engines report about their running units.

#include <plonix/jobevents.h>
#include <plonix/workmessages.h>
#include <zelk/log.h>

#include "base/attempt.h"
#include "farm/farm.h"
#include "lifecycle/eventsenders.h"
#include "lifecycle/jobchanges.h"
#include "lifecycle/lifecycle.h"

namespace plonix {
namespace {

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
    // An engine that reconnects can repeat a report while its unit is ending.
    if (!job || !job.IsOwner(unit.ID()) || farm.work.IsEnding(unit.ID()))
        return;

    const String changed = job.ModifyChildParameter(unit, name, value);
    if (changed.Empty())
        return;

    LogDebug("Work parameter '" + name + "' caused a change in the parent Job: " + job->Name());
    NotifyJobParameter(farm, *job, JobParameterChangedEvt::TYPE(), changed, job->Get(changed));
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
        EndUnit(farm, id, status, AddHistory::No);
        return;
    }

    farm.work.WorkStarted(id, SteadyClock::now());
    const auto addElement = [&](ClientEngine& record) {
        record.PushHistoryElement({Time::CurrentTime(), info.job, "Started " + label});
    };
    farm.engines.Edit(engine, addElement, Engines::Change::HistoryOnly);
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

}
