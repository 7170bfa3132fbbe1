#include "settings/settings.h"

#include <plonix/plonixapp.h>

#include "farm/farm.h"
#include "settings/sections.h"

namespace plonix {

void InstallSettingHandlers(Farm& farm)
{
    InstallLimitHandlers(farm);
    InstallMachineSettingHandlers(farm);
    InstallOptionHandlers(farm);
    InstallRestrictionHandlers(farm);
}

void PrepareOptions(bool optionsRead)
{
    const OptionsFile::PauseAutoWrite pause(PlonixApp::GetOptions());
    ConvertOldLimits();
    if (!optionsRead)
        SetDefaultRestrictions();
}

void SendSettingsToMirror(Farm& farm, const Client& mirror)
{
    const CommonMutex<>::Hold inOrder(farm.settingsLock);
    SendOptionsToMirror(farm, mirror);
    SendLimitsToMirror(farm, mirror);
    SendRestrictionsToMirror(farm, mirror);
}

bool IsWholeSection(const Farm& farm, const Client& sender)
{
    return !sender && farm.IsMirror() && farm.receivingFullUpdate;
}

void ChangeSettings(Farm& farm, const std::function<void(OptionsFile&)>& write,
                    const std::function<void()>& announce)
{
    OptionsFile& options = PlonixApp::GetOptions();
    const OptionsFile::PauseAutoWrite pause(options);
    const CommonMutex<>::Hold inOrder(farm.settingsLock);

    IniFile::WriteLock writing(options);
    write(options);
    writing.Unlock();
    announce();
}

void AnnounceSettings(Farm& farm, const UID& event, const std::shared_ptr<Message>& notice)
{
    farm.masters.Update(notice);
    farm.watchers.Notify({event}, notice);
}

}
