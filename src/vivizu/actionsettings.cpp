#include "actionsettings.h"

#include <iterator>

#include <wx/translation.h>

#include <plonix/plonixapp.h>
#include <plonix/secrets.h>

#include "notification.h"

namespace plonix {
namespace {

constexpr ActionSettingRow k_MessageSettings[] = {
    {k_DisplayMessage, SettingKind::Text, ""},
    {k_DoTimeout, SettingKind::Flag, "0"},
    {k_Timeout, SettingKind::Text, "10"},
};

constexpr ActionSettingRow k_SoundSettings[] = {
    {k_SoundFile, SettingKind::Text, ""},
    {k_DefaultSound, SettingKind::Flag, "1"},
};

constexpr ActionSettingRow k_EmailSettings[] = {
    {"To", SettingKind::Text, ""},       {"From", SettingKind::Text, ""},
    {"Subject", SettingKind::Text, ""},  {"Host", SettingKind::Text, ""},
    {"Port", SettingKind::Text, "25"},   {"Username", SettingKind::Text, ""},
    {"Password", SettingKind::Text, ""}, {"EmailMessage", SettingKind::Text, ""},
};

constexpr ActionSettingRow k_CommandSettings[] = {
    {k_Command, SettingKind::Text, ""},
    {k_Priority, SettingKind::Number, "0"},
    {k_Visible, SettingKind::Flag, "0"},
    {k_WaitFor, SettingKind::Flag, "0"},
};

constexpr ActionSettingRow k_SaveSettings[] = {
    {k_SaveFilename, SettingKind::Text, "$(LogDir)/Jobs/$(Name.Safe)"},
    {k_SaveAppend, SettingKind::Flag, "0"},
    {k_SaveCustom, SettingKind::Flag, "0"},
    {k_SaveCustomFormat, SettingKind::Text, "$(ID),$(Name),$(JobSummary),$(Range),$(Creator)"},
};

/// In the order of RuleAction.
constexpr ActionSettings k_Actions[] = {
    {"ConfigMessageDlg", wxTRANSLATE("Message:"), k_MessageSettings},
    {"ConfigSoundDlg", wxTRANSLATE("Sound:"), k_SoundSettings},
    {"ConfigEmailDlg", wxTRANSLATE("To:"), k_EmailSettings},
    {"ConfigCommandDlg", wxTRANSLATE("Commandline:"), k_CommandSettings},
    {"ConfigSaveDlg", wxTRANSLATE("Filename:"), k_SaveSettings},
};

}

const ActionSettings* ActionSettings::Find(int action)
{
    return action >= 0 && action < std::ssize(k_Actions) ? &k_Actions[action] : nullptr;
}

Settings ActionSettings::Remembered() const
{
    Settings settings;
    for (const ActionSettingRow& row : rows) {
        const String value = PlonixApp::GetOptions().GetValue(section, row.key, row.fallback);
        settings[row.key] = row.kind == SettingKind::Flag ? (value.Bool() ? "1" : "0") : value;
    }
    return settings;
}

void ActionSettings::Remember(const Settings& settings) const
{
    OptionsFile& options = PlonixApp::GetOptions();
    const OptionsFile::PauseAutoWrite pause(options);
    for (const ActionSettingRow& row : rows) {
        const String& value = settings.at(row.key);
        if (row.kind == SettingKind::Flag)
            options.SetValue(section, row.key, value.Bool());
        else
            options.SetValue(section, row.key, IsSecret(row.key) ? String::Null : value);
    }
}

}
