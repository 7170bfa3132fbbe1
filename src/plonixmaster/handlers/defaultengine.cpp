// The library applies a changed default after these handlers have run, and triggers the events.

#include <plonix/engineevents.h>
#include <plonix/enginemessages.h>
#include <plonix/product.h>
#include <plonix/productevents.h>

#include "farm.h"
#include "handlers/handlers.h"

namespace plonix {
namespace {

void NotifyDefaultChanged(Farm& farm, const std::shared_ptr<Message>& forMirrors,
                          const std::shared_ptr<Message>& forClients)
{
    const CommonMutex<>::Hold inOrder(farm.settingsLock);
    farm.masters.Update(forMirrors);
    farm.shells.DoNotify({EngineDefaultChangedEvt::TYPE()}, forClients);
}

void OnDefaultEngineMsg(Farm& farm, const std::shared_ptr<DefaultEngineMsg>& message, const Client&)
{
    NotifyDefaultChanged(farm, message, message);
}

void OnDefaultEngineOptionsMsg(Farm& farm, const std::shared_ptr<DefaultEngineOptionsMsg>& message,
                               const Client&)
{
    const auto changes = DefaultEngineOptionsMsg::Create();
    changes->AddOptions(message->m_ProductID, message->m_Options);

    // A mirror replaces the product's stored defaults, so it needs the unchanged ones too.
    NotifyDefaultChanged(farm, /*forMirrors=*/message, /*forClients=*/changes);
}

void OnGetDefaultEngineMsg(Farm& farm, const std::shared_ptr<GetDefaultEngineMsg>&,
                           const Client& client)
{
    farm.host.SendTo(client, DefaultEngineMsg::Create(CommonEngine::GetDefault()));
}

void DefaultEngineUpdated(Farm& farm)
{
    farm.engines.EngineDefaultChanged();
    farm.defaultEngine.SaveSettings();
}

void DefaultEngineOptionUpdated(Farm& farm, const EngineDefaultOptionChangedEvt& event)
{
    farm.engines.EngineDefaultOptionChanged(event.product->GetType(), event.options);
    farm.defaultEngine.SaveProductDefaults(event.product->GetType(), event.options);
}

}

void InstallDefaultEngineHandlers(Farm& farm)
{
    farm.handlers.Add(Route::Primary, OnDefaultEngineMsg);
    farm.handlers.Add(Route::Primary, OnDefaultEngineOptionsMsg);
    farm.handlers.Add(Route::Local, OnGetDefaultEngineMsg);

    EngineDefaultChangedEvt::AddHandler(
        &farm.eventReceiver, [&farm](EngineDefaultChangedEvt&) { DefaultEngineUpdated(farm); });
    EngineDefaultOptionChangedEvt::AddHandler(
        &farm.eventReceiver,
        [&farm](EngineDefaultOptionChangedEvt& event) { DefaultEngineOptionUpdated(farm, event); });
}

}
