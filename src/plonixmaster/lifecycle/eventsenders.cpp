#include "lifecycle/eventsenders.h"

#include <plonix/distributornames.h>
#include <plonix/engineevents.h>
#include <plonix/enginemessages.h>
#include <plonix/jobfactory.h>
#include <plonix/workevents.h>
#include <plonix/workmessages.h>
#include <zelk/log.h>

#include "base/attempt.h"
#include "farm/farm.h"
#include "lifecycle/jobchanges.h"

namespace plonix {
namespace {

/// Calls `create` only if a client watches one of the keys.
void Notify(Farm& farm, std::initializer_list<UID> keys, std::invocable auto create)
{
    if (farm.watchers.IsWatched(keys))
        farm.watchers.Notify(keys, create());
}

/// Triggers the event with a copy of the job. A handler's exception is only logged.
template <class Evt>
void TriggerJobEvent(Farm& farm, const UID& id)
{
    Evt event;
    event.job = farm.jobs.Find(id);
    if (event.job)
        Attempt("run the event handlers for Job", *event.job, [&] { event.Trigger(); });
}

template <class Evt>
void TriggerWorkEvent(const std::shared_ptr<Job>& job, const std::shared_ptr<Job>& unit,
                      const Engine& engine)
{
    Evt event;
    event.job = job;
    event.work = unit;
    event.engine = engine;
    event.Trigger();
}

/// Sends the unit to the watchers, unless it is ending: they may know that already.
template <class Evt, class Msg>
void NotifyUnit(Farm& farm, const std::shared_ptr<Job>& job, const std::shared_ptr<Job>& unit,
                const Engine& engine)
{
    farm.work.With(unit->ID(), [&](const WorkInfo& info, bool isEnding) {
        if (isEnding)
            return;
        Notify(farm, {Evt::TYPE(), job ? job->ID() : UID::Null, engine.ID()}, [&] {
            const auto message = Msg::Create(unit);
            message->m_EngineID = engine.ID();
            message->m_PoolID = info.pool;
            return message;
        });
    });
}

/// Returns how long the unit has run, unless it started before this master served the farm.
std::optional<Time> MeasureRunTime(const Farm& farm, const UID& unit, const UID& engineID)
{
    const std::optional<WorkInfo> info = farm.work.Find(unit);
    const auto engine = farm.engines.Find(engineID);
    if (!info || !info->started || !engine || !engine->ConnectionOf(unit))
        return std::nullopt;
    return SteadyClock::now() - *info->started;
}

template <class Evt>
void SendEngineEvent(Farm& farm, const ClientEngine& engine)
{
    Evt event;
    event.Clone(engine);
    Attempt("run the event handlers for Engine", engine, [&] { event.Trigger(); });

    const auto lock = engine.Lock();
    Notify(farm, {Evt::TYPE(), engine.ID()}, [&] { return EngineMsg::Create(engine); });
}

}

void AnnounceLoadedJob(Farm& farm, const UID& id)
{
    TriggerJobEvent<NewJobEvt>(farm, id);

    const LockedJob job = farm.jobs.FindAndLock(id);
    if (!job)
        return;
    Notify(farm, {NewJobEvt::TYPE(), id}, [&] {
        const auto message = JobMsg::Create(job.Shared());
        message->m_WithStatus = true; // a part of it can be finished
        return message;
    });
}

void NotifyJob(Farm& farm, const LockedJob& job, const UID& eventType)
{
    Notify(farm, {eventType, job->ID()}, [&] {
        const auto message = JobMsg::Create(job.Shared());
        message->m_WithStatus = true; // it depends on the earlier values of "Range"
        return message;
    });
}

void SendJobUpdatedEvent(Farm& farm, const UID& id)
{
    TriggerJobEvent<JobUpdatedEvt>(farm, id);

    if (const LockedJob job = farm.jobs.FindAndLock(id))
        NotifyJob(farm, job, JobUpdatedEvt::TYPE());
}

void SendJobFinishedEvent(Farm& farm, const UID& id)
{
    TriggerJobEvent<FinishedJobEvt>(farm, id);

    const LockedJob job = farm.jobs.FindAndLock(id);
    if (!job || !job->IsFinished()) // deleted or restarted meanwhile
        return;

    Notify(farm, {FinishedJobEvt::TYPE(), id}, [&] {
        const auto message = FinishedJobMsg::Create(job.Shared());
        message->m_WithStatus = true;
        return message;
    });
}

void SendJobDeletedEvent(Farm& farm, const UID& id)
{
    TriggerJobEvent<DeletingJobEvt>(farm, id);

    if (LockedJob job = farm.jobs.FindAndLock(id)) {
        job.Erase();
        farm.failureStreaks.ResetJob(id);
        Notify(farm, {DeletingJobEvt::TYPE(), id}, [&] { return DeleteJobMsg::Create(id); });
    }
}

void SendFirstWorkEvent(Farm& farm, const std::shared_ptr<Job>& job,
                        const std::shared_ptr<Job>& unit, const ClientEngine& engine)
{
    TriggerWorkEvent<FirstWorkEvt>(job, unit, engine);

    const LockedJob held = farm.jobs.FindAndLock(unit->Parent());
    if (!held)
        return;

    Notify(farm, {FirstWorkEvt::TYPE(), held->ID(), engine.ID()}, [&] {
        const auto message = FirstWorkStartedMsg::Create(held.Shared());
        message->m_WorkID = unit->ID();
        message->m_EngineID = engine.ID();
        return message;
    });
}

void NotifyWorkAssigned(Farm& farm, const std::shared_ptr<Job>& job,
                        const std::shared_ptr<Job>& unit, const ClientEngine& engine)
{
    NotifyUnit<WorkAssignedEvt, AssignedWorkMsg>(farm, job, unit, engine);
}

void TriggerWorkAssignedEvent(const std::shared_ptr<Job>& job, const std::shared_ptr<Job>& unit,
                              const ClientEngine& engine)
{
    TriggerWorkEvent<WorkAssignedEvt>(job, unit, engine);
}

void SendWorkStartedEvent(Farm& farm, const std::shared_ptr<Job>& job,
                          const std::shared_ptr<Job>& unit, const Engine& engine)
{
    TriggerWorkEvent<WorkStartedEvt>(job, unit, engine);
    NotifyUnit<WorkStartedEvt, StartedWorkMsg>(farm, job, unit, engine);
}

void SendWorkFinishedEvent(Farm& farm, const std::shared_ptr<Job>& job,
                           const std::shared_ptr<Job>& unit, const Engine& engine)
{
    Attempt("run the event handlers for Work", *unit,
            [&] { TriggerWorkEvent<WorkFinishedEvt>(job, unit, engine); });
    Notify(farm, {WorkFinishedEvt::TYPE(), unit->Parent(), engine.ID()},
           [&] { return FinishedWorkMsg::Create(unit->ID(), unit->Status()); });
}

void PushHistoryElement(Farm& farm, const std::shared_ptr<Job>& unit, const UID& engine)
{
    WorkHistoryAddedEvt event;
    event.Copy({unit->Status(), Time::CurrentTime(), unit->Note()});
    farm.jobs.Histories().PushHistoryElement(
        *unit, engine, event,
        unit->IsStarted() ? std::nullopt : MeasureRunTime(farm, unit->ID(), engine));

    event.work = unit;
    event.engineID = engine;
    event.Trigger();
}

void SendEngineConnectedEvent(Farm& farm, const std::shared_ptr<ClientEngine>& engine)
{
    LogDebug("Engine Connected Event: " + engine->Name());
    SendEngineEvent<EngineConnectedEvt>(farm, *engine);
    UpdatePerEngineJobs(farm, p_EngineUpdated, engine->ID());
}

void SendEngineUpdatedEvent(Farm& farm, const std::shared_ptr<ClientEngine>& engine)
{
    SendEngineEvent<EngineUpdatedEvt>(farm, *engine);
    UpdatePerEngineJobs(farm, p_EngineUpdated, engine->ID());
}

void SendEngineDisconnectedEvent(Farm& farm, const std::shared_ptr<ClientEngine>& engine)
{
    SendEngineEvent<EngineDisconnectedEvt>(farm, *engine);
}

void SendEngineHistoryElement(Farm& farm, const std::shared_ptr<ClientEngine>& engine,
                              const String& text, const UID& job)
{
    if (WouldLog(LogLevel::Debug))
        LogDebug("Engine History Message: " + text);

    const auto lock = engine->Lock();
    std::shared_ptr<EngineHistoryElementMsg> message;
    farm.engines.Edit(
        engine, [&](ClientEngine& record) { message = record.PushHistoryElement(text, job); },
        Engines::Change::HistoryOnly);
    farm.watchers.Notify({EngineHistoryElementMsg::TYPE(), engine->ID()}, message);
}

}
