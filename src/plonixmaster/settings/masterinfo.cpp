#include <plonix/clientmessages.h>
#include <plonix/plonixapp.h>
#include <zelk/log.h>
#include <zelk/platform.h>

#include "farm/farm.h"
#include "settings/settings.h"

namespace plonix {
namespace {

std::shared_ptr<MasterInfoMsg> MakeMasterInfoMsg()
{
    OptionsFile& options = PlonixApp::GetOptions();
    const auto info = MasterInfoMsg::Create();
    info->m_MachineName = Application::GetMachineName();
    info->m_StartTime = ProgramStartTime();
    info->m_Version = k_PlonixVersion;
    info->m_ReleaseDate = k_ReleaseDate;
    info->m_Message = options.GetValue(o_Setup, "WelcomeMessage", "See you in Plonix!");
    info->m_Administrate = options.GetValue(o_Setup, "Administrate", 0u);
    info->m_ID = Platform::GetUniqueSystemID();
    info->m_IdleTimeout = options.GetValue(o_Setup, "IdleTimeout", 5u);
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

void AnnounceMasterInfo(Farm& farm)
{
    farm.masterInfo.Exchange({});
    farm.host.SendToAll(CurrentMasterInfo(farm), Host::Audience::Everyone);
}

}
