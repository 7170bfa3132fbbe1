// The library applies a changed default after these handlers have run, and triggers the events.
// Mirrors are updated from those events, because only then has the change been made.
//
// Clients remove the settings that equal the new default from their records, as the master does.
// They are notified after it has done so, because a record that they received between the two would
// keep such a setting.

#include <plonix/distributornames.h>
#include <plonix/engineevents.h>
#include <plonix/enginemessages.h>
#include <plonix/product.h>
#include <plonix/productevents.h>

#include "farm/farm.h"
#include "handlers/handlers.h"
#include "lifecycle/jobchanges.h"

namespace plonix {
namespace {

std::shared_ptr<Message> MakeProductDefaultsMsg(const UID& type, const OptionMap& options)
{
    const auto message = DefaultEngineOptionsMsg::Create();
    message->m_ProductID = type;
    message->m_Options = options;
    return message;
}

/// A mirror forwards the message. On the primary, DefaultEngineUpdated does the rest.
void OnDefaultEngineMsg(Farm&, const std::shared_ptr<DefaultEngineMsg>&, const Client&) {}

void OnDefaultEngineOptionsMsg(Farm& farm, const std::shared_ptr<DefaultEngineOptionsMsg>& message,
                               const Client&)
{
    const auto changes = DefaultEngineOptionsMsg::Create();
    changes->AddOptions(message->m_ProductID, message->m_Options);
    const CommonMutex<>::Hold inOrder(farm.settingsLock);
    farm.watchers.Notify({EngineDefaultChangedEvt::TYPE()}, changes);
}

void OnGetDefaultEngineMsg(Farm& farm, const std::shared_ptr<GetDefaultEngineMsg>&,
                           const Client& client)
{
    SendDefaultEngine(farm, client);
}

void DefaultEngineUpdated(Farm& farm)
{
    {
        // The current settings, because the events of two changes can run in either order.
        const CommonMutex<>::Hold inOrder(farm.settingsLock);
        farm.masters.Update([] { return DefaultEngineMsg::Create(CommonEngine::GetDefault()); });
        farm.defaultEngine.SaveSettings();
    }
    farm.engines.EngineDefaultChanged();
    UpdatePerEngineJobs(farm, p_EngineUpdated, UID::Null); // pools can be inherited

    const CommonMutex<>::Hold inOrder(farm.settingsLock);
    farm.watchers.Notify({EngineDefaultChangedEvt::TYPE()},
                         DefaultEngineMsg::Create(CommonEngine::GetDefault()));
}

void DefaultEngineOptionUpdated(Farm& farm, const EngineDefaultOptionChangedEvt& event)
{
    const UID type = event.product->GetType();
    {
        const CommonMutex<>::Hold inOrder(farm.settingsLock);
        farm.defaultEngine.SaveProductDefaults(type, event.options);
        farm.masters.Update([&] { return MakeProductDefaultsMsg(type, event.options); });
    }
    farm.engines.EngineDefaultOptionChanged(type, event.options);
}

/// The product replaces the one in which each client has set these options.
void SendDefaultsOfInstalledProduct(Farm& farm, const UID& type)
{
    const CommonMutex<>::Hold inOrder(farm.settingsLock);
    if (const OptionMap options = farm.defaultEngine.ProductDefaults(type); !options.empty())
        farm.host.SendToAll(MakeProductDefaultsMsg(type, options), Host::Audience::Everyone);
}

}

void SendDefaultEngine(Farm& farm, const Client& client)
{
    const CommonMutex<>::Hold inOrder(farm.settingsLock);
    farm.host.SendTo(client, DefaultEngineMsg::Create(CommonEngine::GetDefault()));
}

void SendProductDefaults(Farm& farm, const Client& client)
{
    const CommonMutex<>::Hold inOrder(farm.settingsLock);
    for (const auto& [type, options] : farm.defaultEngine.ProductDefaults())
        farm.host.SendTo(client, MakeProductDefaultsMsg(type, options));
}

void InstallDefaultEngineHandlers(Farm& farm)
{
    farm.handlers.Add(Route::Primary, OnDefaultEngineMsg);
    farm.handlers.Add(Route::Primary, OnDefaultEngineOptionsMsg);
    farm.handlers.Add(Route::Local, OnGetDefaultEngineMsg);

    ProductInstalledEvt::AddHandler(&farm.eventReceiver, [&farm](ProductInstalledEvt& event) {
        SendDefaultsOfInstalledProduct(farm, event.product->GetType());
    });
    EngineDefaultChangedEvt::AddHandler(
        &farm.eventReceiver, [&farm](EngineDefaultChangedEvt&) { DefaultEngineUpdated(farm); });
    EngineDefaultOptionChangedEvt::AddHandler(
        &farm.eventReceiver,
        [&farm](EngineDefaultOptionChangedEvt& event) { DefaultEngineOptionUpdated(farm, event); });
}

}
