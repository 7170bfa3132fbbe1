// How a mirror joins its primary and stays in step with it.

#include "mirror/join.h"

#include <plonix/dispatchmessages.h>
#include <plonix/enginemessages.h>
#include <plonix/settingmessages.h>
#include <zelk/calltrace.h>
#include <zelk/log.h>

#include "base/attempt.h"
#include "base/mastermessages.h"
#include "farm/farm.h"
#include "handlers/handlers.h"
#include "lifecycle/answers.h"
#include "mirror/engineupdates.h"
#include "mirror/lastrole.h"
#include "mirror/mirrorhandlers.h"
#include "mirror/recentlymirrored.h"
#include "settings/settings.h"

namespace plonix {
namespace {

// The primary's side

/// Calls `send(UID)` for each job. Returns false if the connection ends, because the mirror leaves
/// or this master stops.
bool SendToMirror(Farm& farm, const Client& mirror, const vector<UID>& jobs, const char* action,
                  auto send)
{
    for (const UID& id : jobs) {
        if (farm.host.FindClient(mirror->ID()) != mirror)
            return false;
        if (const auto job = farm.jobs.FindPublished(id))
            Attempt(action, *job, [&] { send(id); });
    }
    return true;
}

bool SendJobsToMirror(Farm& farm, const Client& mirror)
{
    LogInfo("Updating Jobs database to " + mirror->Name());
    const auto sendJob = [&](const UID& id) { SendJobTo(farm, id, mirror, {.work = true}); };
    // If all histories were requested at once, clients would wait minutes for theirs, and the
    // messages would take gigabytes.
    const auto sendHistory = [&](const UID& id) {
        farm.jobs.Histories().SendTo(id, mirror);
        farm.jobs.Histories().AwaitLoads();
    };
    // The jobs come first, because the mirror may have to take over without the rest. It can still
    // have the histories of finished jobs from an earlier update.
    vector<UID> jobs = farm.jobs.GetAllJobs();
    std::ranges::partition(jobs, [&](const UID& id) {
        const auto job = farm.jobs.FindPublished(id);
        return job && !job->IsFinished();
    });
    return SendToMirror(farm, mirror, jobs, "send the mirror the job", sendJob)
        && SendToMirror(farm, mirror, jobs, "send the mirror the history of", sendHistory);
}

void SendFullUpdate(Farm& farm, const Client& mirror)
{
    _CallEntry here;

    LogStatus("Mirror " + mirror->Name() + " requires full update.");
    farm.host.SendTo(mirror, MasterFlushCacheMsg::Create());
    // The mirror also asks for the settings, but those answers follow the full update and cannot
    // tell it what was removed while it was away.
    SendSettingsToMirror(farm, mirror);
    SendDefaultEngine(farm, mirror);
    SendProductDefaults(farm, mirror);

    // The engines come before the jobs, so that the mirror can book the jobs' units on them.
    SendEnginesToMirror(farm, mirror);
    SendPoolsToMirror(farm, mirror);
    if (!SendJobsToMirror(farm, mirror))
        return LogWarning("The full update of the mirror " + mirror->Name() + " is incomplete");
    farm.products.SendPendingRemovals(mirror);
    LogInfo("Mirror " + mirror->Name() + " update complete");
    farm.host.SendTo(mirror, MasterSynchronizedMsg::Create());
}

void OnMasterUpdateMsg(Farm& farm, const std::shared_ptr<MasterUpdateMsg>&, const Client& mirror)
{
    if (!mirror)
        return;
    farm.masters.Join(mirror, [&] {
        RememberRole(farm);
        SendFullUpdate(farm, mirror);
    });
}

void OnMirrorDisconnectMsg(Farm& farm, const std::shared_ptr<ClientDisconnectMsg>&,
                           const Client& client)
{
    if (client && farm.masters.Leave(client))
        RememberRole(farm);
}

// The mirror's side

void OnMasterInfoMsg(Farm& farm, const MasterInfoMsg& primary)
{
    StoreMasterInfo(farm, primary);
    // Later ones only tell of changed settings.
    if (std::exchange(farm.hasJoined, true))
        return;

    LogStatus("About to start mirroring: " + primary.m_MachineName);
    RecentlyMirrored::Add(primary.m_ID);

    // Joining comes first, so that no change is missed between an answer and the first update.
    farm.host.SendToPrimary(MasterUpdateMsg::Create());
    farm.host.SendToPrimary(GetMasterOptionsMsg::Create());
    farm.host.SendToPrimary(GetDefaultEngineMsg::Create());
    farm.host.SendToPrimary(GetFailureArchiveMsg::Create());
    farm.host.SendToPrimary(GetMasterLimitsMsg::Create());
    farm.host.SendToPrimary(GetMasterRestrictionsMsg::Create());
}

void OnMasterFlushCacheMsg(Farm& farm, const MasterFlushCacheMsg&)
{
    LogDebug("Setting all data aside for a full update");
    AbandonFullUpdate(farm);
    farm.receivingFullUpdate = true;
    for (Store* store : farm.Stores())
        store->BeginFullUpdate();
}

void OnMasterSynchronizedMsg(Farm& farm, const MasterSynchronizedMsg&)
{
    if (!std::exchange(farm.receivingFullUpdate, false))
        return;

    // The old files may only go once the new ones have been written.
    farm.Flush();
    for (Store* store : farm.Stores())
        store->EndFullUpdate();
    farm.mayBeOutdated = false;
    if (farm.Flush())
        LogStatus("Mirror is synchronized with the primary Master");
    else
        LogError("The mirror has all data, but cannot save it yet in " + farm.database.Directory());
}

void OnMasterDBUpdateMsg(Farm& farm, const MasterDBUpdateMsg& update)
{
    if (WouldLog(LogLevel::Debug)) {
        LogDebug("Recieved DB update {" + update.MessageID().ToString()
                 + "}: " + update.DisplayAsString());
    }
    farm.handlers.Dispatch(update.m_Wrapped, /*client=*/nullptr);
}

void OnRemovedProductsMsg(Farm& farm, const MasterRemovedProductsMsg& message)
{
    farm.products.SetPendingRemovals(message.m_Types);
}

void OnAllMirrorsMsg(Farm& farm, const MasterAllMirrorsMsg& message)
{
    farm.masters.SetMirrors(message.m_Mirrors);
    RememberRole(farm);
}

void OnMirrorMsg(Farm& farm, const MasterMirrorMsg& message)
{
    farm.masters.AddMirror(message.m_ID);
}

void OnRemoveMirrorMsg(Farm& farm, const MasterRemoveMirrorMsg& message)
{
    farm.masters.RemoveMirror(message.m_ID);
    RememberRole(farm);
}

}

void AbandonFullUpdate(Farm& farm)
{
    if (!std::exchange(farm.receivingFullUpdate, false))
        return;

    LogWarning("The full update from the primary Master is incomplete: restoring the older data");
    farm.Flush();
    for (Store* store : farm.Stores())
        store->AbandonFullUpdate();
}

void InstallJoinHandlers(Farm& farm)
{
    farm.handlers.Add(Route::Local, OnMasterUpdateMsg);
    farm.handlers.Add(Route::Local, OnMirrorDisconnectMsg);

    farm.handlers.AddMirrorUpdate(OnMasterInfoMsg);
    farm.handlers.AddMirrorUpdate(OnMasterFlushCacheMsg);
    farm.handlers.AddMirrorUpdate(OnMasterSynchronizedMsg);
    farm.handlers.AddMirrorUpdate(OnMasterDBUpdateMsg);
    farm.handlers.AddMirrorUpdate(OnRemovedProductsMsg);
    farm.handlers.AddMirrorUpdate(OnAllMirrorsMsg);
    farm.handlers.AddMirrorUpdate(OnMirrorMsg);
    farm.handlers.AddMirrorUpdate(OnRemoveMirrorMsg);
}

}
