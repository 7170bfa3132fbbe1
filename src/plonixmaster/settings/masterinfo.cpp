#include <plonix/clientmessages.h>
#include <plonix/plonixapp.h>
#include <zelk/log.h>
#include <zelk/platform.h>

#include "farm/farm.h"
#include "settings/sections.h"
#include "settings/settings.h"

namespace plonix {
namespace {

constexpr const char* o_WelcomeMessage = "WelcomeMessage";
constexpr const char* o_Administrate = "Administrate";
constexpr const char* o_IdleTimeout = "IdleTimeout";

std::shared_ptr<MasterInfoMsg> MakeMasterInfoMsg()
{
    OptionsFile& options = PlonixApp::GetOptions();
    const auto info = MasterInfoMsg::Create();
    info->m_MachineName = Application::GetMachineName();
    info->m_StartTime = ProgramStartTime();
    info->m_Version = k_PlonixVersion;
    info->m_ReleaseDate = k_ReleaseDate;
    info->m_Message = options.GetValue(o_Setup, o_WelcomeMessage, "See you in Plonix!");
    info->m_Administrate = options.GetValue(o_Setup, o_Administrate, 0u);
    info->m_ID = Platform::GetUniqueSystemID();
    info->m_IdleTimeout = options.GetValue(o_Setup, o_IdleTimeout, 5u);
    LogStatus("Generated new: " + info->DisplayAsString());
    return info;
}

}

std::shared_ptr<MasterInfoMsg> CurrentMasterInfo(Farm& farm)
{
    return farm.masterInfo.With([](std::shared_ptr<MasterInfoMsg>& info) {
        if (!info)
            info = MakeMasterInfoMsg();
        return info;
    });
}

void StoreMasterInfo(Farm& farm, const MasterInfoMsg& primary)
{
    const std::shared_ptr<MasterInfoMsg> own = CurrentMasterInfo(farm);
    const auto write = [&](OptionsFile& options) {
        if (own->m_Message != primary.m_Message)
            options.SetValue(o_Setup, o_WelcomeMessage, primary.m_Message);
        if (own->m_Administrate != primary.m_Administrate)
            options.SetValue(o_Setup, o_Administrate, primary.m_Administrate);
        if (own->m_IdleTimeout != primary.m_IdleTimeout)
            options.SetValue(o_Setup, o_IdleTimeout, primary.m_IdleTimeout);
    };
    ChangeSettings(farm, write, [&] { farm.masterInfo.Exchange({}); });
}

void AnnounceMasterInfo(Farm& farm)
{
    farm.masterInfo.Exchange({});
    farm.host.SendToAll(CurrentMasterInfo(farm), Host::Audience::Everyone);
}

}
