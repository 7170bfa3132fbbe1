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

struct State {
    Tables current;
    Tables reported; // since BeginReport
    map<String, UID> logs;
    bool isAdministrator = false;
    std::atomic<bool> useWholeSystem = true;
};

State& GetState()
{
    static auto& state = *new State;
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
    State& state = GetState();
    const auto found = state.current.distribution.find(k_UseWholeSystem);
    state.useWholeSystem = found == state.current.distribution.end() || found->second.Bool();
}

}

const OptionMap& MasterSettings::Distribution()
{
    return GetState().current.distribution;
}

const MasterSettings::ProductSections& MasterSettings::Products()
{
    return GetState().current.products;
}

const OptionMap& MasterSettings::PoolInfo()
{
    return GetState().current.poolInfo;
}

const MasterSettings::Limits& MasterSettings::GetLimits()
{
    return GetState().current.limits;
}

const MasterSettings::Restrictions& MasterSettings::GetRestrictions()
{
    return GetState().current.restrictions;
}

UID MasterSettings::GetLog(const String& name)
{
    const auto found = GetState().logs.find(name);
    return found == GetState().logs.end() ? UID::Null : found->second;
}

void MasterSettings::SetLogs(const map<String, UID>& logs)
{
    GetState().logs = logs;
}

void MasterSettings::SetOptions(const String& section, const OptionMap& values)
{
    const UID product(section, /*throwOnError=*/false);
    for (Tables* tables : {&GetState().current, &GetState().reported}) {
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
    Merge(GetState().current.limits, changed);
    Merge(GetState().reported.limits, changed);
}

void MasterSettings::SetRestrictions(const Restrictions& changed)
{
    Merge(GetState().current.restrictions, changed);
    Merge(GetState().reported.restrictions, changed);
}

void MasterSettings::Clear()
{
    GetState().current = {};
    UpdateUseWholeSystem();
}

void MasterSettings::BeginReport()
{
    GetState().reported = {};
}

bool MasterSettings::EndReport()
{
    State& state = GetState();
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
    return GetState().isAdministrator;
}

void SetAdministratorMode(bool on)
{
    GetState().isAdministrator = on;
}

String GetMasterOption(const String& name)
{
    const OptionMap& options = MasterSettings::Distribution();
    const auto found = options.find(name);
    return found == options.end() ? String() : found->second;
}

bool UseWholeSystem()
{
    return GetState().useWholeSystem;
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

bool MayChangeJob(const Job& job)
{
    return !IsRestricted("My Jobs Only") || job.Creator() == GetCreator();
}

}
