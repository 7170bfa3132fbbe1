#include <plonix/distributionoptions.h>
#include <plonix/distributornames.h>
#include <plonix/engineevents.h>
#include <plonix/jobfactory.h>
#include <plonix/plonixapp.h>
#include <plonix/product.h>
#include <plonix/settingevents.h>
#include <plonix/settingmessages.h>
#include <zelk/log.h>

#include "base/secretfiles.h"
#include "farm/farm.h"
#include "settings/sections.h"
#include "settings/settings.h"

namespace plonix {
namespace {

constexpr const char* o_ViewPresets = "ViewPresets";

std::shared_ptr<SetMasterOptionsMsg> MakeOptionsMsg(const String& section, OptionMap values)
{
    const auto message = SetMasterOptionsMsg::Create();
    message->m_Section = section;
    message->m_Values = std::move(values);
    return message;
}

// Changes

/// Returns the values that no event handler refused, as the handlers left them.
OptionMap AcceptedOptions(const SetMasterOptionsMsg& message)
{
    OptionMap accepted;
    for (const auto& [name, value] : message.m_Values) {
        OptionChangedEvt event;
        event.section = message.m_Section;
        event.name = name;
        event.value = value;
        event.Trigger();
        if (event.allow)
            accepted[event.name] = event.value;
    }
    return accepted;
}

bool PoolExtInfoHasSettings(const String& text)
{
    OptionMap settings = StringToOptions(text);
    return settings["StaggerCount"].Uint() != 0 || settings["StaggerStart"].Float32() != 0
        || settings["Limit"].Uint() != 0;
}

/// Keeps the seed counter, which is not an option: seeds would repeat without it.
void ClearProductOptions(OptionsFile& options, const String& section)
{
    const String nextSeed = options.GetValue(section, p_NextSeed, String());
    options.ClearSection(section);
    if (!nextSeed.Empty())
        options.SetValue(section, p_NextSeed, nextSeed);
}

void WriteOptions(OptionsFile& options, const String& section, const OptionMap& values)
{
    if (UID type; type.FromString(section)) {
        ClearProductOptions(options, section);
        if (const int permissions = PermissionsFor({{type, values}}))
            options.SetPermissions(permissions);
    }

    options.InsertSection(section);
    for (const auto& [name, value] : values) {
        if (section == o_PoolExtInfo && !PoolExtInfoHasSettings(value))
            options.ClearKey(section, name);
        else
            options.SetValue(section, name, value);
    }
}

/// Returns the new value of a "Distribution" option. Only the exact spelling has side effects.
std::optional<String> ChangedDistributionOption(const SetMasterOptionsMsg& change, const char* name)
{
    const auto found = change.m_Values.find(name);
    if (change.m_Section != o_Distribution || found == change.m_Values.end()
        || found->first != name)
        return std::nullopt;
    return found->second;
}

void AnnounceOptions(Farm& farm, const std::shared_ptr<SetMasterOptionsMsg>& notice)
{
    if (notice->m_Section == o_ViewPresets)
        notice->m_Values.merge(PlonixApp::GetOptions().GetSection(o_ViewPresets));

    const auto allowMirrors = ChangedDistributionOption(*notice, "AllowMirrors");
    if (allowMirrors && !allowMirrors->Bool()) {
        farm.masters.Dismiss(
            [](const String& machine) { return Distribution()->AllowsMirror(machine); });
    }
    farm.masters.Update(notice);
    farm.watchers.Notify({OptionChangedEvt::TYPE()}, notice);

    // Engines watch only the default engine.
    const auto cleanup = ChangedDistributionOption(*notice, o_OutputFileCleanup);
    if (cleanup && !cleanup->Empty()) {
        farm.watchers.Notify({EngineDefaultChangedEvt::TYPE()},
                             MakeOptionsMsg(o_Distribution, {{o_OutputFileCleanup, *cleanup}}));
    }
}

void OnSetMasterOptionsMsg(Farm& farm, const std::shared_ptr<SetMasterOptionsMsg>& message,
                           const Client& client)
{
    _CallEntry here;

    const String& section = message->m_Section;
    const auto change = MakeOptionsMsg(section, AcceptedOptions(*message));
    if (section.Empty())
        return LogWarning("Empty options message section!");

    // A full update has a section for every product, and most of them are empty.
    const bool whole = IsWholeSection(farm, client);
    if (whole && change->m_Values == PlonixApp::GetOptions().GetSection(section))
        return;

    LogStatus(NameOf(client) + " sent new " + section + " option values");
    if (!client && farm.IsMirror())
        LogStatus("Mirrored master is updating its option files to the primary master's");
    const auto write = [&](OptionsFile& options) {
        if (whole && (section == o_ViewPresets || section == o_PoolExtInfo))
            options.ClearSection(section);
        WriteOptions(options, section, change->m_Values);
    };
    ChangeSettings(farm, write, [&] {
        section == o_Setup ? AnnounceMasterInfo(farm) : AnnounceOptions(farm, change);
    });

    const auto logDispatch = ChangedDistributionOption(*change, "LogDispatch");
    if (!logDispatch || !logDispatch->Bool())
        return;
    // A mirror runs no passes of its own accord, so its dispatch log would stay empty.
    if (farm.IsMirror())
        farm.dispatcher.ProcessJobs(Moment::Now());
    else
        farm.dispatcher.StartLog(SteadyClock::now()); // the client's next message asks for the file
}

void UpdateFailureLimits(Farm& farm, const OptionChangedEvt& event)
{
    if (!event.allow || event.section != o_Distribution)
        return;

    const auto limit = [&](int otherwise) {
        return event.value.Empty() ? otherwise : event.value.Int();
    };
    if (event.name %= "MaxJobFailures")
        farm.maxJobFailures = limit(DistributionOptions().maxJobFailures);
    else if (event.name %= "MaxTypeFailures")
        farm.maxTypeFailures = limit(DistributionOptions().maxTypeFailures);
}

// Answers

void SendUnlessEmpty(Farm& farm, const Client& client, const String& section, OptionMap values)
{
    if (!values.empty())
        farm.host.SendTo(client, MakeOptionsMsg(section, std::move(values)));
}

/// Returns the stored options that differ from the product's defaults.
OptionMap ChangedProductOptions(const UID& type)
{
    const auto product = JobFactory::GetProduct(type);
    if (!product)
        return {};

    OptionMap values = PlonixApp::GetOptions().GetSection(type.ToString());
    product->FilterOutDefaults(values);
    return values;
}

void SendAllOptions(Farm& farm, const Client& client)
{
    LogDebug(NameOf(client) + " asked for all Master options");
    farm.host.SendTo(client, MakeOptionsMsg(o_Distribution, Distribution()->ForClients()));
    for (const char* section : {o_ViewPresets, o_PoolExtInfo})
        SendUnlessEmpty(farm, client, section, PlonixApp::GetOptions().GetSection(section));
    for (const UID& type : ProductManager::ListUsableProducts())
        SendUnlessEmpty(farm, client, type.ToString(), ChangedProductOptions(type));
}

void SendNamedOption(Farm& farm, const Client& client, const String& name)
{
    LogDebug(NameOf(client) + " asked for info about option: " + name);
    if (UID type; type.FromString(name))
        return SendUnlessEmpty(farm, client, name, ChangedProductOptions(type));

    OptionMap values = Distribution()->ForClients();
    std::erase_if(values, [&](const auto& option) { return !(option.first %= name); });
    if (!values.empty() || name == o_Distribution)
        farm.host.SendTo(client, MakeOptionsMsg(o_Distribution, std::move(values)));
}

void OnGetMasterMsg(Farm& farm, const std::shared_ptr<GetMasterOptionsMsg>& request,
                    const Client& client)
{
    _CallEntry here;

    const CommonMutex<>::Hold inOrder(farm.settingsLock);
    if (request->m_Names.empty())
        SendAllOptions(farm, client);
    for (const String& name : request->m_Names)
        SendNamedOption(farm, client, name);
}

}

void SendOptionsToMirror(Farm& farm, const Client& mirror)
{
    const OptionsFile& options = PlonixApp::GetOptions();
    OptionMap distribution = options.GetSection(o_Distribution);
    distribution.merge(Distribution()->ForClients());
    farm.host.SendTo(mirror, MakeOptionsMsg(o_Distribution, std::move(distribution)));

    vector<String> sections{o_ViewPresets, o_PoolExtInfo};
    for (const UID& type : ProductManager::ListUsableProducts())
        sections.push_back(type.ToString());
    for (const String& section : sections)
        farm.host.SendTo(mirror, MakeOptionsMsg(section, options.GetSection(section)));
}

void InstallOptionHandlers(Farm& farm)
{
    farm.handlers.Add(Route::Local, OnSetMasterOptionsMsg);
    farm.handlers.Add(Route::Local, OnGetMasterMsg);
    OptionChangedEvt::AddHandler(&farm.eventReceiver, [&farm](OptionChangedEvt& event) {
        UpdateFailureLimits(farm, event);
    });
}

}
