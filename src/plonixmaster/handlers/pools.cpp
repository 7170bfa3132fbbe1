#include <plonix/enginemessages.h>
#include <plonix/poolmessages.h>
#include <plonix/settingevents.h>
#include <zelk/log.h>

#include "farm/farm.h"
#include "handlers/handlers.h"
#include "lifecycle/eventsenders.h"

namespace plonix {
namespace {

void OnPoolMsg(Farm& farm, const std::shared_ptr<PoolMsg>& message, const Client& client)
{
    _CallEntry here;

    LogDebug(NameOf(client) + " sent " + message->DisplayAsString());
    for (const auto& [id, name] : message->m_Pools) {
        ChangePoolEvt event;
        event.poolID = id;
        event.name = name;
        event.Trigger();
        if (event.allow)
            farm.pools.Insert(id, name);
    }
}

void OnGetPoolsMsg(Farm& farm, const std::shared_ptr<GetPoolsMsg>&, const Client& client)
{
    LogDebug(NameOf(client) + " has asked for all known Pools");
    farm.pools.SendAll(farm.host, client);
}

/// Engines without a list of their own are then no longer in the pool either.
void RemoveDefaultEngineFromPool(const UID& pool)
{
    CommonEngine defaults = CommonEngine::GetDefault();
    if (defaults.RemovePool(pool))
        DefaultEngineMsg::Create(defaults)->CallHandlers(); // like a change by an administrator
}

void RemoveEngineFromPool(Farm& farm, const std::shared_ptr<ClientEngine>& engine, const UID& pool)
{
    if (farm.engines.Edit(engine, [&](ClientEngine& record) { return record.RemovePool(pool); }))
        SendEngineUpdatedEvent(farm, engine);
}

void OnDeletePoolMsg(Farm& farm, const std::shared_ptr<DeletePoolMsg>& message, const Client&)
{
    _CallEntry here;

    const UID& id = message->m_ID;
    const bool known = farm.pools.Has(id);
    const String name = known ? farm.pools.Get(id) : String();

    DeletePoolEvt event;
    event.poolID = id;
    event.name = name;
    event.Trigger();
    if (!known || !event.allow)
        return;

    LogInfo("Removed Pool {" + id.ToString() + "} '" + name + "'");
    farm.pools.Erase(id);
    RemoveDefaultEngineFromPool(id);
    for (const auto& engine : farm.engines.GetAllEngines())
        RemoveEngineFromPool(farm, engine, id);
}

}

void InstallPoolHandlers(Farm& farm)
{
    farm.handlers.Add(Route::Primary, OnPoolMsg);
    farm.handlers.Add(Route::Primary, OnDeletePoolMsg);
    farm.handlers.Add(Route::Local, OnGetPoolsMsg);
}

}
