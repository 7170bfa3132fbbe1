// Requests that switch machines off or stop programs, including this master.

#include <plonix/appevents.h>
#include <plonix/machinemessages.h>
#include <plonix/messenger.h>
#include <zelk/log.h>
#include <zelk/platform.h>

#include "base/mastermessages.h"
#include "farm/farm.h"
#include "handlers/handlers.h"

namespace plonix {
namespace {

std::shared_ptr<MachineMsg> MakeMachineMsg(int action, const UID& target)
{
    const auto message = MachineMsg::Create();
    message->m_Action = action;
    message->m_Target = target;
    return message;
}

void ChangeOwnMachineState(int action)
{
    if (action == MachineMsg::Sleep)
        Platform::StandBy();
    else if (action == MachineMsg::Reboot)
        Platform::Reboot();
    else if (action == MachineMsg::Shutdown)
        Platform::ShutDown();
}

void SendMachineMsgToPool(Farm& farm, int action, const UID& pool)
{
    for (const auto& engine : farm.engines.GetAllEngines()) {
        if (engine->CanWorkOnPool(pool))
            farm.host.SendToClient(engine->ID(), MakeMachineMsg(action, engine->ID()));
    }
}

void OnMachineMsg(Farm& farm, const std::shared_ptr<MachineMsg>& message, const Client& client)
{
    const int action = message->m_Action;
    const UID& target = message->m_Target;

    MachineCommandEvt event;
    event.action = action;
    event.clientID = target;
    event.Trigger();
    if (!event.allow)
        return;

    const String request = NameOf(client) + " has asked to reboot/standby/shutdown ";
    // A primary addresses its mirror by the mirror's client ID.
    if (!target || target == Messenger::ClientID()) {
        LogSystem(request + "the master");
        ChangeOwnMachineState(action);
    } else if (target == UID::Full) {
        LogSystem(request + "the entire system");
        farm.host.SendToAll(MakeMachineMsg(action, target), Host::Audience::Everyone);
        ChangeOwnMachineState(action);
    } else if (farm.pools.Has(target)) {
        LogSystem(request + "all members of the pool " + farm.pools.Get(target));
        SendMachineMsgToPool(farm, action, target);
    } else if (const Client node = farm.host.FindClient(target)) {
        LogSystem(request + "node " + node->Name());
        farm.host.SendTo(node, MakeMachineMsg(action, target));
    } else {
        LogInfo(NameOf(client) + " asked to reboot/standby/shutdown client {" + target.ToString()
                + "} that cannot be found");
    }
}

void OnStopPlonixOnNodeMsg(Farm& farm, const std::shared_ptr<StopPlonixOnNodeMsg>& message,
                           const Client& client)
{
    LogSystem(NameOf(client)
              + " requested to stop all plonix component applications on specific node(s)");
    farm.host.SendToAll(message, Host::Audience::Everyone);
    if (message->m_Machines.contains(Platform::GetUniqueSystemID()))
        farm.host.RequestStop();
}

void OnShutdownMsg(Farm& farm, const std::shared_ptr<ShutdownMsg>& message, const Client& client)
{
    ShutdownRequestedEvt event;
    event.Trigger();
    if (!event.allow)
        return;

    LogSystem(NameOf(client) + " asked for a system-wide shutdown");
    farm.masters.Broadcast(MasterShutdownMsg::Create());
    farm.host.SendToAll(message, Host::Audience::Everyone);
    farm.watchers.Clear();
    farm.host.RequestStopAfterLastClient();
}

void OnMasterShutdownMsg(Farm& farm, const MasterShutdownMsg&)
{
    LogSystem("Received request to shutdown from primary Master");
    farm.host.RequestStop();
}

void OnMasterResignMsg(Farm& farm, const std::shared_ptr<MasterResignMsg>&, const Client& client)
{
    if (client)
        LogSystem("Leaving primary Master mode at the request of " + client->Name());
    farm.host.RequestResignation();
}

}

void InstallMachineHandlers(Farm& farm)
{
    farm.handlers.Add(Route::Primary, OnMachineMsg);
    farm.handlers.Add(Route::Primary, OnStopPlonixOnNodeMsg);
    farm.handlers.Add(Route::Primary, OnMasterResignMsg);
    farm.handlers.Add(Route::Local, OnShutdownMsg);
    farm.handlers.AddMirrorUpdate(OnMasterShutdownMsg);
}

}
