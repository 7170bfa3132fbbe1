#include "farm/mastersettings.h"

#include <atomic>

#include <plonix/job.h>
#include <plonix/plonixapp.h>
#include <plonix/setupoptions.h>
#include <zelk/platform.h>

namespace plonix {
namespace {

constexpr const char* k_UseWholeSystem = "UseWholeSystem";
constexpr const char* o_PoolExtInfo = "PoolExtInfo";

struct Tables {
    OptionMap distribution;
    MasterSettings::ProductSections products;
    OptionMap poolInfo;
    MasterSettings::Limits limits;
    MasterSettings::Restrictions restrictions;
};

struct SettingsState {
    Tables current;
    Tables reported; // since BeginReport
    map<String, UID> logs;
    bool isAdministrator = false;
    std::atomic<bool> useWholeSystem = true;
};

SettingsState& GetSettingsState()
{
    static auto& state = *new SettingsState;
    return state;
}

template <class Table>
void Merge(Table& table, const Table& changed)
{
    for (const auto& [key, value] : changed)
        table[key] = value;
}

void UpdateUseWholeSystem()
{
    SettingsState& state = GetSettingsState();
    const auto found = state.current.distribution.find(k_UseWholeSystem);
    state.useWholeSystem = found == state.current.distribution.end() || found->second.Bool();
}

}

const OptionMap& MasterSettings::Distribution()
{
    return GetSettingsState().current.distribution;
}

const MasterSettings::ProductSections& MasterSettings::Products()
{
    return GetSettingsState().current.products;
}

const OptionMap& MasterSettings::PoolInfo()
{
    return GetSettingsState().current.poolInfo;
}

const MasterSettings::Limits& MasterSettings::GetLimits()
{
    return GetSettingsState().current.limits;
}

const MasterSettings::Restrictions& MasterSettings::GetRestrictions()
{
    return GetSettingsState().current.restrictions;
}

UID MasterSettings::GetLog(const String& name)
{
    const auto found = GetSettingsState().logs.find(name);
    return found == GetSettingsState().logs.end() ? UID::Null : found->second;
}

void MasterSettings::SetLogs(const map<String, UID>& logs)
{
    GetSettingsState().logs = logs;
}

void MasterSettings::SetOptions(const String& section, const OptionMap& values)
{
    const UID product(section, /*throwOnError=*/false);
    for (Tables* tables : {&GetSettingsState().current, &GetSettingsState().reported}) {
        if (product)
            tables->products[product] = values;
        else if (section == o_Distribution)
            Merge(tables->distribution, values);
        else if (section == o_PoolExtInfo)
            Merge(tables->poolInfo, values);
    }
    UpdateUseWholeSystem();
}

void MasterSettings::SetLimits(const Limits& changed)
{
    Merge(GetSettingsState().current.limits, changed);
    Merge(GetSettingsState().reported.limits, changed);
}

void MasterSettings::SetRestrictions(const Restrictions& changed)
{
    Merge(GetSettingsState().current.restrictions, changed);
    Merge(GetSettingsState().reported.restrictions, changed);
}

void MasterSettings::Clear()
{
    GetSettingsState().current = {};
    UpdateUseWholeSystem();
}

void MasterSettings::BeginReport()
{
    GetSettingsState().reported = {};
}

bool MasterSettings::EndReport()
{
    SettingsState& state = GetSettingsState();
    const bool lifted = state.current.restrictions != state.reported.restrictions;
    state.current = state.reported;
    UpdateUseWholeSystem();
    return lifted;
}

bool IsRestricted(const String& name)
{
    if (IsAdministratorMode())
        return false;
    const MasterSettings::Restrictions& restrictions = MasterSettings::GetRestrictions();
    const auto found = restrictions.find(name);
    return found != restrictions.end() && found->second;
}

bool IsAdministratorMode()
{
    return GetSettingsState().isAdministrator;
}

void SetAdministratorMode(bool on)
{
    GetSettingsState().isAdministrator = on;
}

String GetMasterOption(const String& name)
{
    const OptionMap& options = MasterSettings::Distribution();
    const auto found = options.find(name);
    return found == options.end() ? String() : found->second;
}

bool UseWholeSystem()
{
    return GetSettingsState().useWholeSystem;
}

String GetDefaultCreator()
{
    switch (GetMasterOption("CreatorMode").Int()) {
    case 1: return Application::GetMachineName();
    case 2: return Platform::GetUserAtMachine();
    default: return Platform::GetCurrentUserName();
    }
}

String GetCreator()
{
    return PlonixApp::GetOptions().GetValue("Configuration", p_Creator, GetDefaultCreator());
}

bool IsCreatorKnown()
{
    return PlonixApp::GetOptions().HasKey("Configuration", p_Creator)
        || !GetMasterOption("CreatorMode").Empty();
}

bool MayChangeJob(const Job& job)
{
    return !IsRestricted("My Jobs Only") || job.Creator() == GetCreator();
}

}
