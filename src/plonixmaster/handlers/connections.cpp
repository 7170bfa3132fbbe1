// What happens when a client connects or leaves.

#include <plonix/appevents.h>
#include <plonix/clientmessages.h>
#include <plonix/settingmessages.h>
#include <zelk/log.h>

#include "farm/farm.h"
#include "handlers/handlers.h"
#include "lifecycle/lifecycle.h"
#include "settings/settings.h"

namespace plonix {
namespace {

void SendDefaults(Farm& farm, const Client& client)
{
    if (client->ClientType() == k_MinimalClient)
        return LogDebug("Client asked to skip defaults");

    if (client->ClientType() == k_EngineClient) {
        LogDebug("Engine gets default messages");
    } else {
        LogDebug("Client gets default messages");
        farm.host.SendTo(client, MakeDefaultStartupMsg());
    }

    SendProductDefaults(farm, client);
}

void OnClientConnectMsg(Farm& farm, const std::shared_ptr<ClientConnectMsg>&, const Client& client)
{
    if (!client)
        return;

    LogDebug(client->DisplayAsString());
    ClientConnectedEvt event;
    event.client = client;
    event.Trigger();

    farm.host.SendTo(client, CurrentMasterInfo(farm));
    farm.host.SendTo(client, MakePathTranslationsMsg());
    farm.products.SendAll(client);
    SendDefaults(farm, client);
    LogInfo("Client connected: " + client->LogName());
}

Departure DepartureOf(const ClientDisconnectMsg& message)
{
    if (message.m_ConnectionLost)
        return Departure::ConnectionLost;
    return message.m_Sleeping ? Departure::Asleep : Departure::Stopped;
}

void OnClientDisconnectMsg(Farm& farm, const std::shared_ptr<ClientDisconnectMsg>& message,
                           const Client& client)
{
    if (!client)
        return;

    if (const auto engine = farm.engines.Find(client->ID()))
        EngineDisconnected(farm, engine, DepartureOf(*message));
    else
        LogInfo("Client disconnected: " + client->Name());

    ClientDisconnectedEvt event;
    event.client = client;
    event.Trigger();
}

}

void InstallConnectionHandlers(Farm& farm)
{
    farm.handlers.Add(Route::Local, OnClientConnectMsg);
    farm.handlers.Add(Route::Local, OnClientDisconnectMsg);
}

}
