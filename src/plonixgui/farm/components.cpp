#include "farm/components.h"

#include <plonix/components.h>
#include <plonix/messenger.h>
#include <plonix/plonixapp.h>
#include <plonix/settingmessages.h>
#include <zelk/calltrace.h>
#include <zelk/commandline.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/platform.h>
#include <zelk/process.h>

namespace plonix {
namespace {

constexpr const char* o_Configuration = "Configuration";
constexpr const char* o_MasterDefaultStartup = "MasterDefaultStartup";
constexpr int k_NoPreference = -1;

/// The dispositions are those of MasterDefaultStartupMsg.
struct LocalComponent {
    int index;
    const char* option; ///< Also the name of its command line switch.
    int defaultDisposition;
    const char* failureText;
};

constexpr LocalComponent k_Components[] = {
    // The worker first, so that the machine can render as soon as there is a master.
    {Components::k_Engine, "StartEngine", MasterDefaultStartupMsg::StartAndStop,
     "  --  This machine may not appear in the list of online Engines"},
    {Components::k_Master, "StartMaster", MasterDefaultStartupMsg::StartAndStop,
     "  --  This machine may not be able to manage the system"},
    {Components::k_Ramparo, "StartRamparo", MasterDefaultStartupMsg::DoNotStart, ""},
    {Components::k_Vivizu, "StartVivizu", MasterDefaultStartupMsg::DoNotStart, ""},
    {Components::k_Vistoral, "StartVistoral", MasterDefaultStartupMsg::DoNotStart, ""},
};

struct Decision {
    int disposition;
    const char* source;
};

std::shared_ptr<MasterDefaultStartupMsg>& MasterRequest()
{
    static auto& request = *new std::shared_ptr<MasterDefaultStartupMsg>;
    return request;
}

/// The processes that the user has started.
map<int, std::weak_ptr<Process>>& UserProcesses()
{
    static auto& processes = *new map<int, std::weak_ptr<Process>>;
    return processes;
}

Decision DecideStart(const LocalComponent& component, std::optional<int> masterRequest)
{
    const CommandLine& commandLine = Application::GetCommandLine();
    const bool hasSwitch = commandLine.HasSwitch(component.option);
    if (const int wanted = commandLine.GetArgument(component.option, 0, 1);
        hasSwitch && wanted >= 0)
        return {wanted, "Command line"};

    OptionsFile& options = PlonixApp::GetOptions();
    if (!hasSwitch) {
        const int wanted = options.GetValue(o_Configuration, component.option, k_NoPreference);
        if (wanted >= 0)
            return {wanted, "Local option"};
    }

    if (masterRequest)
        return {*masterRequest, "Master startup request"};
    return {options.GetValue(o_MasterDefaultStartup, Components::GetName(component.index),
                             component.defaultDisposition),
            "Default"};
}

Decision DecideStop(const LocalComponent& component)
{
    OptionsFile& options = PlonixApp::GetOptions();
    const int wanted = options.GetValue(o_Configuration, component.option, k_NoPreference);
    if (wanted != k_NoPreference)
        return {wanted, "Local option"};
    if (const auto& request = MasterRequest()) {
        const auto found = request->m_Startup.find(component.index);
        if (found != request->m_Startup.end())
            return {found->second, "Master default"};
    }
    // The client may not have found the master this time.
    const String name = Components::GetName(component.index);
    if (options.HasKey(o_MasterDefaultStartup, name))
        return {options.GetValue(o_MasterDefaultStartup, name, 0), "Master default"};
    return {component.defaultDisposition, "Hard coded default"};
}

bool IsThisMachineTheMaster()
{
    return Platform::GetUniqueSystemID() == Messenger::MasterID();
}

void StartProgram(const LocalComponent& component, const char* source)
{
    const String name = Components::GetName(component.index);
    LogStatus(String(source) + " requesting to start component: " + name);
    try {
        Components::Start(component.index);
    } catch (const Exception&) {
        LogWarning(String(source) + " could not start component " + name + component.failureText);
    }
}

const char* Describe(int disposition)
{
    switch (disposition) {
    case MasterDefaultStartupMsg::DoNotStart: return "not start";
    case MasterDefaultStartupMsg::StartAndStop: return "start and stop with the GUI";
    case MasterDefaultStartupMsg::StartAndLeaveRunning: return "start and leave running";
    default: return "set to invalid control option";
    }
}

}

void LocalComponents::Start(int index, std::optional<int> masterRequest)
{
    _CallEntry here;

    const auto* const component = std::ranges::find(k_Components, index, &LocalComponent::index);
    if (component == std::end(k_Components))
        return LogWarning(SFormat("Ignoring a request to start component %d", index));

    const auto [disposition, source] = DecideStart(*component, masterRequest);
    if (disposition > 0)
        return StartProgram(*component, source);

    LogStatus(String(source) + " requesting not to start component: " + Components::GetName(index)
              + SFormat(" (start = %d)", disposition));
    const bool isActiveMaster = index == Components::k_Master && IsThisMachineTheMaster();
    if (disposition == MasterDefaultStartupMsg::DoNotStart && !isActiveMaster
        && UserProcesses()[index].expired())
        Components::Stop(index);
}

void LocalComponents::StartForUser(int index)
{
    UserProcesses()[index] = Components::Start(index);
}

void LocalComponents::StartAll(bool onlyTools)
{
    for (const LocalComponent& component : k_Components) {
        const bool isTool = component.index > Components::k_Gui;
        if (isTool || !onlyTools)
            Start(component.index);
    }
}

void LocalComponents::Stop(int index)
{
    const LocalComponent& component =
        *std::ranges::find(k_Components, index, &LocalComponent::index);
    const auto [disposition, source] = DecideStop(component);
    const String name = Components::GetName(index);
    if (disposition == MasterDefaultStartupMsg::DoNotStart
        || disposition == MasterDefaultStartupMsg::StartAndStop) {
        LogStatus(String(source) + " set to stop component: " + name);
        Components::Stop(index);
    } else {
        LogStatus(String(source) + " set not to stop component: " + name
                  + SFormat(" (disposition = %d)", disposition));
    }
}

void LocalComponents::StopAll()
{
    _CallEntry here;

    for (const LocalComponent& component : k_Components)
        Stop(component.index);
    MasterRequest().reset();
}

void LocalComponents::SetMasterRequest(const std::shared_ptr<MasterDefaultStartupMsg>& request)
{
    _CallEntry here;

    LogSystem("----- Processing MasterDefaultStartupMsg: -----");
    MasterRequest() = request;
    OptionsFile& options = PlonixApp::GetOptions();
    const OptionsFile::PauseAutoWrite pause(options);
    for (const LocalComponent& component : k_Components) {
        const auto found = request->m_Startup.find(component.index);
        if (found == request->m_Startup.end())
            continue;
        if (found->second == MasterDefaultStartupMsg::DoNotStart
            && component.index == Components::k_Master && IsThisMachineTheMaster()) {
            LogSystem("... Ignoring Master no-start request because this machine is the Master");
            continue;
        }
        const String name = Components::GetName(component.index);
        LogInfo("..." + name + " set to " + Describe(found->second));
        Start(component.index, found->second);
        options.SetValue(o_MasterDefaultStartup, name, found->second);
    }
}

std::shared_ptr<MasterDefaultStartupMsg> LocalComponents::GetMasterRequest()
{
    return MasterRequest();
}

bool LooksLikeRenderNode(const String& computerName)
{
    constexpr std::string_view k_Digits = "0123456789";
    if (!computerName.ContainsOneOf(k_Digits))
        return false;
    return !computerName.ContainsOneNotOf("-0123456789")
        || std::ranges::any_of(
            std::array{"render", "blade", "farm", "node", "plonix"},
            [&](const char* word) { return computerName.Contains(word, /*exact=*/false); });
}

}
