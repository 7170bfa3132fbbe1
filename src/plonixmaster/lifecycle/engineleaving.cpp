#include <plonix/distributornames.h>
#include <plonix/engineevents.h>
#include <plonix/enginemessages.h>
#include <zelk/calltrace.h>
#include <zelk/log.h>

#include "farm/farm.h"
#include "lifecycle/eventsenders.h"
#include "lifecycle/jobchanges.h"
#include "lifecycle/lifecycle.h"

namespace plonix {

void EngineDisconnected(Farm& farm, const std::shared_ptr<ClientEngine>& engine, bool asleep)
{
    _CallEntry here;

    const Time now = Time::CurrentTime();
    {
        const auto lock = engine->Lock();
        farm.engines.Edit(engine, [&](ClientEngine& record) {
            set<UID> units = record.SetOffline(asleep);
            // If it is the master that stops, the units are not lost: the engine reports them.
            if (farm.host.IsRunning() && !units.empty())
                farm.lostWork.Insert({record.ID(), std::move(units)}, record.Name(), now);
            record.SetStartTime(now);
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
