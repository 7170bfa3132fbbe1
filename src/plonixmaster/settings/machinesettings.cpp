// The settings that every machine of the farm receives: path translations, and the programs that
// start with the graphical client.

#include <plonix/components.h>
#include <plonix/plonixapp.h>
#include <plonix/settingmessages.h>
#include <zelk/calltrace.h>

#include "farm/farm.h"
#include "settings/sections.h"
#include "settings/settings.h"

namespace plonix {
namespace {

constexpr const char* k_TranslationsFile = "Translations.ini";
constexpr const char* o_DefaultStartup = "DefaultStartup";

constexpr std::pair<Components::ID, int> k_StartupDefaults[] = {
    {Components::k_Engine, MasterDefaultStartupMsg::StartAndStop},
    {Components::k_Master, MasterDefaultStartupMsg::StartAndStop},
    {Components::k_Gui, MasterDefaultStartupMsg::DoNotStart},
    {Components::k_Ramparo, MasterDefaultStartupMsg::DoNotStart},
    {Components::k_Vivizu, MasterDefaultStartupMsg::DoNotStart},
    {Components::k_Vistoral, MasterDefaultStartupMsg::DoNotStart},
};

/// Kept in memory, so that a change that could not be written is written later.
OptionsFile& TranslationsFile()
{
    static auto& file = *new OptionsFile(k_TranslationsFile);
    return file;
}

void OnPathTranslationsMsg(Farm& farm, const std::shared_ptr<PathTranslationsMsg>& message,
                           const Client& client)
{
    _CallEntry here;

    // The file is written under the lock, so that it cannot go back to an older table.
    const CommonMutex<>::Hold inOrder(farm.settingsLock);
    Path::SetAllTranslations(message->m_Translations);
    TranslationsFile().ReadIn(); // an edit by hand must not be merged into the new table
    Path::SaveTranslations(TranslationsFile());
    if (client)
        farm.host.SendToAll(message, Host::Audience::Everyone);
}

void WriteDefaultStartup(OptionsFile& options, const map<int, int>& startup)
{
    for (const auto& [component, standard] : k_StartupDefaults) {
        if (const auto found = startup.find(component); found != startup.end())
            options.SetValue(o_DefaultStartup, Components::GetName(component), found->second);
    }
}

void OnMasterDefaultStartupMsg(Farm& farm, const std::shared_ptr<MasterDefaultStartupMsg>& message,
                               const Client& client)
{
    _CallEntry here;

    ChangeSettings(
        farm, [&](OptionsFile& options) { WriteDefaultStartup(options, message->m_Startup); },
        [&] {
            if (client)
                farm.host.SendToAll(MakeDefaultStartupMsg(), Host::Audience::Everyone);
        });
}

}

void InstallMachineSettingHandlers(Farm& farm)
{
    farm.handlers.Add(Route::Local, OnPathTranslationsMsg);
    farm.handlers.Add(Route::Local, OnMasterDefaultStartupMsg);
}

void LoadTranslations()
{
    _CallEntry here;

    TranslationsFile().ReadIn();
    Path::LoadTranslations(TranslationsFile());
}

void SaveUnwrittenTranslations()
{
    // The end of a pause writes the file if it is out of date.
    const OptionsFile::PauseAutoWrite pause(TranslationsFile());
}

std::shared_ptr<PathTranslationsMsg> MakePathTranslationsMsg()
{
    const auto message = PathTranslationsMsg::Create();
    message->m_Translations = Path::GetAllTranslations();
    return message;
}

std::shared_ptr<MasterDefaultStartupMsg> MakeDefaultStartupMsg()
{
    OptionsFile& options = PlonixApp::GetOptions();
    const auto message = MasterDefaultStartupMsg::Create();
    for (const auto& [component, standard] : k_StartupDefaults) {
        message->m_Startup[component] =
            options.GetValue(o_DefaultStartup, Components::GetName(component), standard);
    }
    return message;
}

}
