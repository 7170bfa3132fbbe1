#include "mirror/engineupdates.h"

#include <plonix/enginemessages.h>
#include <zelk/calltrace.h>
#include <zelk/log.h>

#include "base/mastermessages.h"
#include "farm/farm.h"
#include "lifecycle/lifecycle.h"
#include "mirror/mirrorhandlers.h"

namespace plonix {
namespace {

void OnMasterEngineMsg(Farm& farm, const MasterEngineMsg& message)
{
    LogInfo("Received Engine: " + message.m_Engine->Name());
    farm.engines.InsertFromPrimary(message.m_Engine);
}

void OnEraseEngineMsg(Farm& farm, const MasterEraseEngineMsg& message)
{
    LogInfo("Received erase Engine: " + message.m_ID.ToString());
    RemoveEngine(farm, message.m_ID);
}

void OnEngineHistory(Farm& farm, const EngineHistoryElementMsg& message)
{
    const auto engine = farm.engines.Find(message.m_EngineID);
    if (!engine)
        return;

    if (WouldLog(LogLevel::Debug))
        LogDebug("Received log item for engine: " + engine->Name());
    const auto addElement = [&](ClientEngine& record) {
        // An element that was added during the full update can also have been part of it.
        const EngineHistoryElement element{message.m_Time, message.m_JobID, message.m_Text};
        if (record.HasHistoryElement(element))
            return false;
        record.PushHistoryElement(element);
        return true;
    };
    farm.engines.Edit(engine, addElement, Engines::Change::HistoryOnly);
}

void OnInsertPoolMsg(Farm& farm, const MasterInsertPoolMsg& message)
{
    LogInfo("Received Pool: {" + message.m_PoolID.ToString() + "} " + message.m_Name);
    farm.pools.Insert(message.m_PoolID, message.m_Name);
}

void OnErasePoolMsg(Farm& farm, const MasterErasePoolMsg& message)
{
    LogInfo("Received Erase Pool: {" + message.m_ID.ToString() + "}");
    farm.pools.Erase(message.m_ID);
}

}

void InstallEngineUpdateHandlers(Farm& farm)
{
    farm.handlers.AddMirrorUpdate(OnMasterEngineMsg);
    farm.handlers.AddMirrorUpdate(OnEraseEngineMsg);
    farm.handlers.AddMirrorUpdate(OnEngineHistory);
    farm.handlers.AddMirrorUpdate(OnInsertPoolMsg);
    farm.handlers.AddMirrorUpdate(OnErasePoolMsg);
}

void SendEnginesToMirror(Farm& farm, const Client& mirror)
{
    _CallEntry here;

    LogInfo("Updating Engines database to " + mirror->Name());
    for (const auto& engine : farm.engines.GetAllEngines()) {
        const auto lock = engine->Lock();
        LogInfo(" ... Sending " + engine->Name() + (engine->Online() ? " online" : " offline"));
        farm.host.SendTo(mirror, MasterEngineMsg::Create(engine));
    }
}

void SendPoolsToMirror(Farm& farm, const Client& mirror)
{
    _CallEntry here;

    LogInfo("Updating all pools to mirror " + mirror->Name());
    for (const auto& [id, name] : farm.pools.GetAll())
        farm.host.SendTo(mirror, MasterInsertPoolMsg::Create(id, name));
}

}
