#include <plonix/plonixapp.h>
#include <plonix/settingevents.h>
#include <plonix/settingmessages.h>
#include <zelk/log.h>

#include "farm/farm.h"
#include "settings/sections.h"
#include "settings/settings.h"

namespace plonix {
namespace {

constexpr const char* o_LimitVersion = "Version";
constexpr int k_LimitVersion = 1;
constexpr int k_NoLimit = 0;

map<UID, int> StoredLimits()
{
    map<UID, int> limits;
    for (const auto& [key, value] : PlonixApp::GetOptions().GetSection(o_Limit)) {
        if (UID type; type.FromString(key))
            limits[type] = value.Int();
    }
    return limits;
}

void WriteLimits(OptionsFile& options, const map<UID, int>& limits)
{
    options.SetValue(o_Limit, o_LimitVersion, k_LimitVersion);
    for (const auto& [type, limit] : limits) {
        if (limit == k_NoLimit)
            options.ClearKey(o_Limit, type.ToString());
        else
            options.SetValue(o_Limit, type.ToString(), limit);
    }
}

void OnSetMasterLimitsMsg(Farm& farm, const std::shared_ptr<SetMasterLimitsMsg>& message,
                          const Client& client)
{
    _CallEntry here;

    LogStatus(NameOf(client) + " sent new Job Type limits");
    const auto notice = SetMasterLimitsMsg::Create();
    for (const auto& [type, limit] : message->m_Limits) {
        TypeLimitChangedEvt event;
        event.typeID = type;
        event.limit = limit;
        event.Trigger();
        if (event.allow)
            notice->m_Limits[type] = event.limit;
    }

    const auto write = [&](OptionsFile& options) {
        if (IsWholeSection(farm, client))
            options.ClearSection(o_Limit);
        WriteLimits(options, notice->m_Limits);
    };
    ChangeSettings(farm, write,
                   [&] { AnnounceSettings(farm, TypeLimitChangedEvt::TYPE(), notice); });
}

void OnGetMasterLimitsMsg(Farm& farm, const std::shared_ptr<GetMasterLimitsMsg>& request,
                          const Client& client)
{
    _CallEntry here;

    const CommonMutex<>::Hold inOrder(farm.settingsLock);
    OptionsFile& options = PlonixApp::GetOptions();
    const auto answer = SetMasterLimitsMsg::Create();
    if (request->m_Types.empty()) {
        if (!options.HasSection(o_Limit))
            return LogDebug(NameOf(client) + " asked for all type limits, but we have none");
        LogDebug(NameOf(client) + " asked for all type limits");
        answer->m_Limits = StoredLimits();
    }
    for (const UID& type : request->m_Types) {
        LogDebug(NameOf(client) + " asked for the limit to type: " + type.ToString());
        answer->m_Limits[type] = options.GetValue(o_Limit, type.ToString(), k_NoLimit);
    }
    farm.host.SendTo(client, answer);
}

}

void InstallLimitHandlers(Farm& farm)
{
    farm.handlers.Add(Route::Primary, OnSetMasterLimitsMsg);
    farm.handlers.Add(Route::Local, OnGetMasterLimitsMsg);
}

void ConvertOldLimits()
{
    OptionsFile& options = PlonixApp::GetOptions();
    if (!options.HasSection(o_Limit) || options.GetValue(o_Limit, o_LimitVersion, 0) != 0)
        return;

    map<UID, int> limits = StoredLimits();
    for (auto& [type, limit] : limits) {
        if (limit == -1)
            limit = k_NoLimit;
    }
    WriteLimits(options, limits);
}

void SendLimitsToMirror(Farm& farm, const Client& mirror)
{
    const auto message = SetMasterLimitsMsg::Create();
    message->m_Limits = StoredLimits();
    farm.host.SendTo(mirror, message);
}

}
