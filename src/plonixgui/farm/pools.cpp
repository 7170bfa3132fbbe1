#include "farm/pools.h"

#include <optional>

#include <plonix/settingevents.h>
#include <zelk/guarded.h>
#include <zelk/log.h>

#include "farm/enginelist.h"
#include "farm/mastersettings.h"

namespace plonix {
namespace {

struct PoolState {
    Guarded<Pools::Table> pools;
    set<UID> reported; // since BeginReport
};

PoolState& GetPoolState()
{
    static auto& state = *new PoolState;
    return state;
}

template <class Evt>
void TriggerPoolEvent(const UID& pool, const String& name)
{
    Evt event;
    event.poolID = pool;
    event.name = name;
    event.Trigger();
}

}

Pools::Table Pools::GetAll()
{
    return GetPoolState().pools.Copy();
}

void Pools::Change(const Table& pools)
{
    PoolState& state = GetPoolState();
    for (const auto& [id, name] : pools) {
        state.pools.Lock()->insert_or_assign(id, name);
        state.reported.insert(id);
    }
    for (const auto& [id, name] : pools) {
        LogInfo("Added pool " + name);
        TriggerPoolEvent<ChangePoolEvt>(id, name);
    }
}

void Pools::Delete(const UID& pool)
{
    const auto node = GetPoolState().pools.Lock()->extract(pool);
    const String name = node ? node.mapped() : pool.ToString();
    LogInfo("Deleted pool " + name);
    TriggerPoolEvent<DeletePoolEvt>(pool, name);
}

void Pools::Clear()
{
    GetPoolState().pools.Exchange({});
}

void Pools::BeginReport()
{
    GetPoolState().reported.clear();
}

void Pools::EndReport()
{
    for (const auto& [id, name] : GetAll()) {
        if (!GetPoolState().reported.contains(id))
            Delete(id);
    }
}

String GetPoolName(const UID& pool)
{
    if (!pool)
        return UseWholeSystem() ? "Whole System" : "None";

    const std::optional<String> name =
        GetPoolState().pools.With([&](const Pools::Table& pools) -> std::optional<String> {
            const auto found = pools.find(pool);
            return found == pools.end() ? std::nullopt : std::optional(found->second);
        });
    return name ? *name : GetEngineName(pool);
}

}
