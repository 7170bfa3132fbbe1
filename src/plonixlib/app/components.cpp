#include <plonix/components.h>

#include <zelk/application.h>
#include <zelk/calltrace.h>
#include <zelk/commandstring.h>
#include <zelk/file.h>
#include <zelk/format.h>
#include <zelk/guarded.h>
#include <zelk/log.h>
#include <zelk/process.h>

namespace plonix {
namespace {

struct ComponentRow {
    const char* name;
    bool hidden;
};

/// Indexed by Components::ID.
constexpr ComponentRow k_Components[] = {
    {"PlonixMaster", true}, {"PlonixEngine", true}, {"PlonixGui", false},  {"Ramparo", false},
    {"Vivizu", false},      {"Vistoral", false},    {"Framewatch", false},
};

struct InheritedSwitch {
    const char* name;
    bool hasArguments = true;
};

constexpr InheritedSwitch k_InheritedSwitches[] = {
    {"LogDisplayLevel"}, {"LogFileLevel"},     {"LogSubFolder"},         {"LogWithPID", false},
    {"LogCleanup"},      {"Master"},           {"MasterPort"},           {"ClientInterface"},
    {"Heartbeat"},       {"ReportStatistics"}, {"AllowMultiple", false}, {"LogMessages", false},
    {"KeepAlive"},       {"LostClient"},       {"SetClientPreresolve"},
};

using ComponentProcesses = map<String, std::shared_ptr<Process>>;

Guarded<ComponentProcesses>& StartedComponents()
{
    static auto& started = *new Guarded<ComponentProcesses>;
    return started;
}

const ComponentRow& FindComponent(int index, const char* method)
{
    if (index < 0 || index >= std::ssize(k_Components))
        Exception::Throw("Components", method, Err::OutOfRange,
                         SFormat("No known component with ID %d", index));
    return k_Components[index];
}

vector<String> InheritedArguments(const String& name)
{
    const CommandLine& own = Application::GetCommandLine();

    vector<String> arguments;
    for (const InheritedSwitch& row : k_InheritedSwitches) {
        if (!own.HasSwitch(row.name))
            continue;
        arguments.push_back(String("-") + row.name);
        for (int i = 0; row.hasArguments && i < own.GetArgumentCount(row.name); ++i)
            arguments.push_back(own.GetArgument(row.name, i));
    }
    if (!name.Empty())
        arguments.insert(arguments.end(), {"-ListenForShutdown", Components::PipeName(name)});
    return arguments;
}

std::shared_ptr<Process> LaunchComponent(const String& name, bool hidden, const String& arguments)
{
    vector<String> command = SplitCommand(arguments);
    command.insert(command.begin(), File::GetAppDir() / name);
    std::ranges::copy(InheritedArguments(name), std::back_inserter(command));

    const auto process = std::make_shared<Process>(hidden ? 0u : unsigned{Process::k_ShowWindow});
    process->Start(command);
    return process;
}

}

const char* Components::GetName(int index)
{
    return FindComponent(index, "GetName").name;
}

bool Components::Hidden(int index)
{
    return FindComponent(index, "Hidden").hidden;
}

std::shared_ptr<Process> Components::Start(int index, const String& arguments)
{
    const char* name = GetName(index);
    return Start(name, Hidden(index), arguments);
}

std::shared_ptr<Process> Components::Start(const String& name, bool hidden, const String& arguments)
{
    _CallEntry here;

    LogSystem("Trying to start " + name + " " + arguments);
    if (name.CompareNoCase(GetName(k_Framewatch)) == 0)
        return LaunchComponent(name, hidden, arguments);

    // Held during the launch, so that two threads cannot both start the program.
    const auto started = StartedComponents().Lock();
    if (const auto known = started->find(name); known != started->end()) {
        if (known->second->IsRunning()) {
            LogInfo(name + " is already started");
            return known->second;
        }
        LogDebug(name + " process found, but is not running");
        started->erase(known);
    }
    return started->emplace(name, LaunchComponent(name, hidden, arguments)).first->second;
}

void Components::Stop(int index)
{
    Stop(GetName(index));
}

void Components::Stop(const String& name)
{
    _CallEntry here;

    LogSystem("Sending shutdown request to " + name);
    if (!Application::SendShutdownRequest(PipeName(name)))
        LogDebug(name + " is not listening for a shutdown request");
    StartedComponents().Lock()->erase(name);
}

bool Components::DidStart(int index)
{
    return DidStart(GetName(index));
}

bool Components::DidStart(const String& name)
{
    return StartedComponents().Lock()->contains(name);
}

String Components::PipeName(const String& name)
{
    return name + Application::GetCommandLine().GetAllArguments("MasterPort");
}

String Components::CommandLineOverrides(const String& name)
{
    const String overrides = JoinCommand(InheritedArguments(name));
    return overrides.Empty() ? overrides : " " + overrides;
}

}
