// The handlers that change and remove the records of engines.

#include <plonix/clientmessages.h>
#include <plonix/engineevents.h>
#include <plonix/enginemessages.h>
#include <plonix/failures.h>
#include <plonix/jobfactory.h>
#include <plonix/product.h>
#include <plonix/productdatabase.h>
#include <zelk/calltrace.h>
#include <zelk/log.h>

#include "farm/farm.h"
#include "handlers/engineconnection.h"
#include "handlers/handlers.h"
#include "lifecycle/eventsenders.h"
#include "lifecycle/lifecycle.h"

namespace plonix {
namespace {

void OnEngineMsg(Farm& farm, const std::shared_ptr<EngineMsg>& message, const Client& client)
{
    _CallEntry here;

    const auto engine = farm.engines.Find(message->ID());
    if (!engine) {
        return LogWarning("Received Engine information update for unknown Engine: "
                          + message->Name());
    }

    if (client && client->ID() == message->ID())
        SetReachableInfoPeer(*message, client);
    farm.engineChanges.Write(NameOf(client) + " updated Engine: " + message->Name());
    {
        const auto lock = engine->Lock();
        farm.engines.Edit(engine, [&](ClientEngine& record) { record.ReplaceValues(*message); });
        SendEngineHistoryElement(farm, engine, "Engine settings changed: " + UserAtClient(client));
    }
    SendEngineUpdatedEvent(farm, engine);
}

void SetEngineOptions(Farm& farm, const std::shared_ptr<ClientEngine>& engine, const UID& product,
                      const OptionMap& options, const String& historyText)
{
    const auto lock = engine->Lock();
    farm.engines.Edit(engine,
                      [&](ClientEngine& record) { record.SetTypeOptions(product, options); });
    SendEngineHistoryElement(farm, engine, historyText);

    const auto notice = EngineOptionsMsg::Create();
    notice->AddEngine(engine->ID());
    notice->m_ProductID = product;
    notice->m_Options = options;
    farm.watchers.Notify({EngineOptionUpdatedEvt::TYPE(), engine->ID()}, notice);
}

void OnEngineOptionsMsg(Farm& farm, const std::shared_ptr<EngineOptionsMsg>& message,
                        const Client& client)
{
    _CallEntry here;

    const String sender = NameOf(client);
    LogDebug("Processing Engine Options message from " + sender);

    const UID& type = message->m_ProductID;
    OptionMap options = message->m_Options;
    const auto product = JobFactory::GetProduct(type);
    if (product)
        product->FilterOutDefaults(options);
    else
        SLogMissingTypeID(sender + " sent engine options info for unknown Product", type);
    const String productName = product ? product->Name() : type.ToString();

    for (const UID& id : message->m_Engines) {
        const auto engine = farm.engines.Find(id);
        if (!engine) {
            LogDebug("  Could not find Engine with ID: " + id.ToString());
            continue;
        }
        LogInfo(sender + " updated options for type " + productName + " on Engine "
                + engine->Name());
        SetEngineOptions(farm, engine, type, options, productName + " options changed: " + sender);
    }
}

void OnRemoveEngineMsg(Farm& farm, const std::shared_ptr<RemoveEngineMsg>& message,
                       const Client& client)
{
    if (const UID& id = message->m_EngineID) {
        LogSystem(NameOf(client) + " asked to remove Engine: " + id.ToString());
        return RemoveEngine(farm, id);
    }

    LogSystem(NameOf(client) + " asked to remove all currently offline Engines");
    for (const auto& engine : farm.engines.GetAllEngines())
        RemoveEngine(farm, engine->ID());
}

void OnResetEngineFailuresMsg(Farm& farm, const std::shared_ptr<ResetEngineFailuresMsg>& message,
                              const Client& client)
{
    const UID& id = message->m_ID;
    Failures::ResetEngineFailures(id);
    farm.failureStreaks.ResetEngine(id);
    farm.watchers.Notify({id, ResetEngineFailuresMsg::TYPE()}, message);
    farm.masters.Update(message);

    if (const auto engine = farm.engines.Find(id)) {
        LogStatus(NameOf(client) + " reset all failure counts for Engine: " + engine->Name());
    } else {
        LogInfo(NameOf(client)
                + " asked to reset failure counts for Engine we don't have: " + id.ToString());
    }
}

}

void InstallEngineHandlers(Farm& farm)
{
    farm.handlers.Add(Route::Primary, OnEngineConnectMsg);
    farm.handlers.Add(Route::Primary, OnEngineMsg);
    farm.handlers.Add(Route::Primary, OnEngineOptionsMsg);
    farm.handlers.Add(Route::Primary, OnRemoveEngineMsg);
    farm.handlers.Add(Route::Primary, OnResetEngineFailuresMsg);
}

}
