#include <plonix/plonixapp.h>
#include <plonix/settingevents.h>
#include <plonix/settingmessages.h>
#include <plonix/setupoptions.h>
#include <zelk/log.h>

#include "farm/farm.h"
#include "settings/sections.h"

namespace plonix {
namespace {

constexpr const char* k_DefaultRestrictions[] = {
    "Job Custom Pool",      "GPU Distribution",    "RAM Distribution", "Event Commands",
    "Core Process Control", "Save Default Engine", "Save Default Job"};

map<String, bool> StoredRestrictions()
{
    map<String, bool> restrictions;
    for (const auto& [name, value] : PlonixApp::GetOptions().GetSection(o_Restrictions))
        restrictions[name] = value.Bool();
    return restrictions;
}

void WriteRestrictions(OptionsFile& options, const map<String, bool>& restrictions)
{
    options.InsertSection(o_Restrictions);
    for (const auto& [name, restricted] : restrictions)
        options.SetValue(o_Restrictions, name, String(restricted ? k_Yes : k_No));
}

void OnSetMasterRestrictionsMsg(Farm& farm,
                                const std::shared_ptr<SetMasterRestrictionsMsg>& message,
                                const Client& client)
{
    _CallEntry here;

    LogStatus(NameOf(client) + " sent new restrictions");
    const auto notice = SetMasterRestrictionsMsg::Create();
    for (const auto& [name, restricted] : message->m_Restrictions) {
        RestrictionChangedEvt event;
        event.name = name;
        event.restricted = restricted;
        event.Trigger();
        if (event.allow)
            notice->m_Restrictions[event.name] = event.restricted;
    }

    const auto write = [&](OptionsFile& options) {
        if (IsWholeSection(farm, client))
            options.ClearSection(o_Restrictions);
        WriteRestrictions(options, notice->m_Restrictions);
    };
    ChangeSettings(farm, write,
                   [&] { AnnounceSettings(farm, RestrictionChangedEvt::TYPE(), notice); });
}

void OnGetMasterRestrictionsMsg(Farm& farm,
                                const std::shared_ptr<GetMasterRestrictionsMsg>& request,
                                const Client& client)
{
    _CallEntry here;

    const CommonMutex<>::Hold inOrder(farm.settingsLock);
    OptionsFile& options = PlonixApp::GetOptions();
    const auto answer = SetMasterRestrictionsMsg::Create();
    if (request->m_Names.empty()) {
        if (!options.HasSection(o_Restrictions))
            return LogDebug("A Shell asked for all restrictions, but we have none.");
        LogDebug(NameOf(client) + " asked for all restrictions");
        answer->m_Restrictions = StoredRestrictions();
    }
    for (const String& name : request->m_Names) {
        LogDebug("A Shell asked for the state of restriction: " + name);
        answer->m_Restrictions[name] = options.GetValue(o_Restrictions, name, true);
    }
    farm.host.SendTo(client, answer);
}

}

void InstallRestrictionHandlers(Farm& farm)
{
    farm.handlers.Add(Route::Primary, OnSetMasterRestrictionsMsg);
    farm.handlers.Add(Route::Local, OnGetMasterRestrictionsMsg);
}

void SendRestrictionsToMirror(Farm& farm, const Client& mirror)
{
    const auto message = SetMasterRestrictionsMsg::Create();
    message->m_Restrictions = StoredRestrictions();
    farm.host.SendTo(mirror, message);
}

void SetDefaultRestrictions()
{
    for (const char* name : k_DefaultRestrictions)
        WriteRestrictions(PlonixApp::GetOptions(), {{name, true}});
}

}
