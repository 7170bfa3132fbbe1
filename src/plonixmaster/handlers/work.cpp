// The handlers of what engines report about their units of work.

#include <plonix/processnames.h>
#include <zelk/calltrace.h>
#include <zelk/log.h>

#include "base/attempt.h"
#include "base/mastermessages.h"
#include "farm/farm.h"
#include "handlers/engineconnection.h"
#include "handlers/handlers.h"
#include "lifecycle/answers.h"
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
                         client && (name %= p_OutputPeer) ? ReachablePeer(value, client) : value);
}

void OnFinishedWorkMsg(Farm& farm, const std::shared_ptr<FinishedWorkMsg>& message,
                       const Client& client)
{
    _CallEntry here;

    const UID& id = message->m_WorkID;
    const int status = message->m_Status;
    const std::optional<WorkInfo> info = farm.work.Find(id);
    if (info && farm.jobs.FindPublished(info->job) && FindSendingEngine(farm, client)) {
        if (EndUnit(farm, id, status, AddHistory::Result))
            return; // the engine watches itself, so it has been told
    } else {
        if (status != JobStatus::Orphaned)
            LogError(NameOf(client) + " sent FinishedWorkMsg for unknown work: " + id.ToString());
        KillZombie(farm, id, JobStatus::Orphaned);
    }

    // A worker resends its result until it comes back.
    Answer(farm, client, FinishedWorkMsg::Create(id, status));
}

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
