#include "lifecycle/answers.h"

#include <plonix/enginemessages.h>
#include <plonix/messenger.h>
#include <zelk/log.h>

#include "base/mastermessages.h"
#include "farm/farm.h"

namespace plonix {
namespace {

/// Returns "+name " or "-name ".
String DetailFlag(bool set, const char* name)
{
    return String(set ? "+" : "-") + name + " ";
}

/// Skips a unit that is ending, because the client may already have been notified of its end. A
/// mirror needs it for the last record of its history, and removes it with a later message.
void SendRunningUnit(Farm& farm, const UID& unit, const Client& client)
{
    farm.work.With(unit, [&](const WorkInfo& info, bool isEnding) {
        if (isEnding && client->ClientType() != k_MasterClient)
            return;
        const auto message = StartedWorkMsg::Create(info.unit);
        message->m_EngineID = info.engine;
        message->m_PoolID = info.pool;
        Answer(farm, client, message);
    });
}

void SendWorkOfJob(Farm& farm, const UID& job, const Client& client)
{
    const vector<WorkInfo> units = farm.work.UnitsOfJob(job);
    if (units.empty())
        LogDebug("  No outstanding work");
    for (const WorkInfo& info : units) {
        SendRunningUnit(farm, info.unit->ID(), client);
        LogDebug("  Sending outstanding work Job: " + info.unit->Name());
    }
}

void SendWorkOfEngine(Farm& farm, const ClientEngine& engine, const Client& client)
{
    for (const UID& unit : engine.GetRunningWork()) {
        if (farm.work.Find(unit))
            SendRunningUnit(farm, unit, client);
        else
            LogDebug("Engine '" + engine.Name() + "' work cannot be found: " + unit.ToString());
    }
}

void SendSettingsOfEngine(Farm& farm, const ClientEngine& engine, const Client& client,
                          bool withOptions)
{
    const auto lock = engine.Lock();
    Answer(farm, client, EngineMsg::Create(engine));
    if (!withOptions)
        return;

    for (const auto& [product, options] : engine.TypeOptions()) {
        const auto message = EngineOptionsMsg::Create();
        message->AddEngine(engine.ID());
        message->AddOptions(product, options);
        Answer(farm, client, message);
    }
    // Without a product and an engine, it ends the list: the worker forgets the options of all others.
    if (client->ClientType() == k_EngineClient)
        Answer(farm, client, EngineOptionsMsg::Create());
}

void SendHistoryOfEngine(Farm& farm, const ClientEngine& engine, const Client& client)
{
    const auto lock = engine.Lock();
    const auto message = EngineHistoryMsg::Create();
    message->m_EngineID = engine.ID();
    message->m_History = engine.History();
    Answer(farm, client, message);
}

}

void Answer(Farm& farm, const Client& client, const std::shared_ptr<Message>& message)
{
    if (client && client->ID() != Messenger::ClientID())
        farm.host.SendTo(client, message);
}

void AnswerJobIsGone(Farm& farm, const UID& job, const Client& client)
{
    Answer(farm, client, DeleteJobMsg::Create(job));
}

void SendJobTo(Farm& farm, const LockedJob& job, const Client& client)
{
    if (!client)
        return;

    const std::shared_ptr<JobMsg> message =
        client->ClientType() == k_MasterClient ? MasterJobMsg::Create() : JobMsg::Create();
    message->m_Job = job.Shared();
    message->m_WithStatus = true;
    Answer(farm, client, message);
}

void SendJobTo(Farm& farm, const UID& id, const Client& client, Details details)
{
    if (!client)
        return LogWarning("SendJobTo cannot send Job to empty Client");

    const LockedJob job = farm.jobs.FindAndLock(id);
    if (!job && farm.jobs.WasDeletedRecently(id))
        return LogWarning("Job {" + id.ToString() + "} is deleted, so not sending updates");
    if (!job)
        return LogError("SendJobTo cannot send empty Job");

    if (WouldLog(LogLevel::Debug)) {
        LogDebug("Sending '" + job->Name() + "' to [" + client->Name() + "] "
                 + DetailFlag(details.work, "work") + DetailFlag(details.history, "history"));
    }
    SendJobTo(farm, job, client);
    if (details.work)
        SendWorkOfJob(farm, id, client);
    if (details.history)
        farm.jobs.Histories().SendTo(id, client);
}

void SendEngineTo(Farm& farm, const UID& id, const Client& client, Details details)
{
    const std::shared_ptr<ClientEngine> engine = farm.engines.Find(id);
    if (!engine)
        return LogError("SendEngineTo cannot send empty Engine");
    if (!client)
        return LogWarning("SendEngineTo cannot send to empty Client");

    if (WouldLog(LogLevel::Debug)) {
        LogDebug("Sending Engine '" + engine->Name() + "' to [" + client->Name() + "] "
                 + DetailFlag(details.options, "options") + DetailFlag(details.work, "work")
                 + DetailFlag(details.history, "history"));
    }
    SendSettingsOfEngine(farm, *engine, client, details.options);
    // Without the record's lock, which must not be held together with that of Work.
    if (details.work)
        SendWorkOfEngine(farm, *engine, client);
    if (details.history)
        SendHistoryOfEngine(farm, *engine, client);
}

}
