#include <plonix/communicationoptions.h>
#include <plonix/distributornames.h>
#include <plonix/engineevents.h>
#include <plonix/enginemessages.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "farm/farm.h"
#include "lifecycle/eventsenders.h"
#include "lifecycle/jobchanges.h"
#include "lifecycle/lifecycle.h"

namespace plonix {
namespace {

/// Moves the units that the engine will never run from `units` to the farm's undelivered work.
///
/// An engine that stops or goes to sleep first reports all units that it has received. But an engine
/// also says goodbye when it has lost the master and tries to reconnect. It then keeps its units, but
/// has received none for at least the timeout.
void TakeUndeliveredWork(Farm& farm, ClientEngine& engine, set<UID>& units, TimePoint now)
{
    const vector<UID> undelivered = engine.TakeUndeliveredWork(now - k_MinLostClientTimeout);
    if (undelivered.empty())
        return;

    LogInfo(SFormat("Taking back %zu units of work that Engine '", undelivered.size())
            + engine.Name() + "' has not received");
    for (const UID& unit : undelivered)
        units.erase(unit);
    const auto all = farm.undeliveredWork.Lock();
    all->insert(all->end(), undelivered.begin(), undelivered.end());
}

}

void EngineDisconnected(Farm& farm, const std::shared_ptr<ClientEngine>& engine,
                        Departure departure)
{
    _CallEntry here;

    const bool asleep = departure == Departure::Asleep;
    const Moment now = Moment::Now();
    {
        const auto lock = engine->Lock();
        farm.engines.Edit(engine, [&](ClientEngine& record) {
            set<UID> units = record.SetOffline(asleep);
            record.SetStartTime(now.date);
            // If it is the master that stops, the units are not lost: the engine reports them.
            if (!farm.host.IsRunning())
                return;
            if (departure != Departure::ConnectionLost)
                TakeUndeliveredWork(farm, record, units, now.steady);
            if (!units.empty())
                farm.lostWork.Insert({record.ID(), record.Name(), std::move(units)}, now.steady);
        });
        SendEngineHistoryElement(farm, engine, "Engine has disconnected");
    }
    SendEngineDisconnectedEvent(farm, engine);
    LogSystem("Engine '" + engine->Name() + "' (ID {" + engine->ID().ToString() + "}) "
              + (asleep ? "sleeping" : "disconnected"));
}

void RemoveEngine(Farm& farm, const UID& engine)
{
    if (!farm.engines.Erase(engine))
        return;

    farm.watchers.Notify({EngineRemovedEvt::TYPE(), engine}, RemoveEngineMsg::Create(engine));
    UpdatePerEngineJobs(farm, p_EngineRemoved, engine);

    EngineRemovedEvt event;
    event.engineID = engine;
    event.Trigger();
}

}
