#include <pwd.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>

#include <zelk/calltrace.h>
#include <zelk/file.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/platform.h>
#include <zelk/process.h>

#include "app/service.h"
#include "files/replacement.h"

namespace zelk {
namespace {

enum UnitState { k_Unknown = -1, k_Stopped = 1, k_Starting = 2, k_Stopping = 3, k_Running = 4 };

struct UnitStateName {
    const char* name;
    UnitState state;
};

constexpr UnitStateName k_UnitStateNames[] = {
    {"active", k_Running},        {"reloading", k_Running}, {"activating", k_Starting},
    {"deactivating", k_Stopping}, {"inactive", k_Stopped},  {"failed", k_Stopped},
};

[[noreturn]] void FailServiceCommand(const char* method, int error, const String& message,
                                     int osError = 0, const String& details = String::Null)
{
    Exception::Throw("Executable", method, error, message, osError, details);
}

struct CommandResult {
    int result; // 0 for success
    String text;
};

String ReadToEnd(Pipe& pipe)
{
    String text;
    unsigned char part[1024];
    while (const int count = pipe.Read(part, sizeof part))
        text += String(reinterpret_cast<char*>(part), count);
    return text.Trim();
}

CommandResult RunSystemctl(const vector<String>& request)
{
    vector<String> command{"systemctl", "--no-ask-password"};
    command.insert(command.end(), request.begin(), request.end());
    try {
        Process systemctl(Process::k_OutputPipe | Process::k_ErrorPipe);
        systemctl.Start(command);
        const String text = ReadToEnd(*systemctl.OutputPipe()) + ReadToEnd(*systemctl.ErrorPipe());
        systemctl.WaitFor();
        return {systemctl.Result(), text};
    } catch (const Exception& e) {
        return {-1, e.DebugMessage()};
    }
}

void ConnectToServiceManager(const char* method)
{
    const int permissionError = geteuid() == 0 ? 0 : EPERM;
    const CommandResult reply = RunSystemctl({"show", "--property=Version"});
    if (permissionError || reply.result != 0)
        FailServiceCommand(method, Err::NotOpened, "Could not connect to service manager",
                           permissionError, reply.text);
}

String UnitName(const String& service)
{
    return service + ".service";
}

Path UnitFile(const String& service)
{
    return Path("/etc/systemd/system") / UnitName(service);
}

/// Quotes and escapes an argument for a systemd unit file.
String QuoteForUnit(String argument)
{
    argument.Replace("\\", "\\\\").Replace("\"", "\\\"").Replace("%", "%%");
    argument.Replace("\n", "\\n").Replace("\r", "\\r");
    return '"' + argument + '"';
}

/// Returns the ExecStart value that runs this program with the remaining switches.
String ServiceCommandLine(const CommandLine& commandLine)
{
    // The ':' prefix disables variable substitution.
    String text = ':' + QuoteForUnit(std::filesystem::read_symlink("/proc/self/exe").string());

    vector<String> switches;
    commandLine.GetSwitches(switches);
    for (const String& name : switches) {
        if (name != " ") // " " owns the arguments before the first switch
            text += ' ' + QuoteForUnit('-' + name);
        for (int i = 0; i < commandLine.GetArgumentCount(name.c_str()); ++i)
            text += ' ' + QuoteForUnit(commandLine.GetArgument(name.c_str(), i));
    }
    return text + " -Service";
}

/// OOMPolicy keeps the service running when a renderer runs out of memory. KillMode lets the
/// program stop its renderers itself.
String UnitText(String title, const String& user, const String& command)
{
    title.Replace("%", "%%").ReplaceAny("\r\n\\", " ");
    return "[Unit]\n"
           "Description="
        + title
        + "\n"
          "Wants=network-online.target\n"
          "After=network-online.target remote-fs.target\n"
          "\n"
          "[Service]\n"
          "Type=notify\n"
          "User="
        + user
        + "\n"
          "ExecStart="
        + command
        + "\n"
          "Restart=on-failure\n"
          "RestartSec=5\n"
          "KillMode=mixed\n"
          "OOMPolicy=continue\n"
          "\n"
          "[Install]\n"
          "WantedBy=multi-user.target\n";
}

/// Returns false, with errno set, on failure or if the file already exists.
bool CreateUnitFile(const Path& file, const String& text)
{
    constexpr int k_UnitFileMode = 0644;
    Replacement unit;
    return unit.Begin(file, k_UnitFileMode)
        && write(unit.Descriptor().Get(), text.c_str(), text.Length()) == text.Length()
        && unit.Commit(false);
}

/// Removes a switch and returns its arguments.
String TakeArguments(CommandLine& commandLine, const char* name)
{
    const String arguments = commandLine.GetAllArguments(name);
    commandLine.RemoveSwitch(name);
    return arguments;
}

void InstallService(CommandLine& commandLine, const String& service)
{
    constexpr const char* k_Method = "InstallService";
    constexpr const char* k_Refused = "Could not create new service";

    String title = TakeArguments(commandLine, "Name");
    const String description = TakeArguments(commandLine, "Description");
    const String user = TakeArguments(commandLine, "User");
    TakeArguments(commandLine, "Password"); // systemd needs no password to switch users
    TakeArguments(commandLine, "InstallService");
    TakeArguments(commandLine, "InstallDaemon");

    if (title.Empty())
        title = service;
    if (!user.Empty() && !getpwnam(user.c_str()))
        FailServiceCommand(k_Method, Err::NotCreated, k_Refused, ENOENT, "No such user: " + user);

    const Path file = UnitFile(service);
    const String command = ServiceCommandLine(commandLine);
    const String heading = description.Empty() ? title : title + ": " + description;
    if (!CreateUnitFile(file, UnitText(heading, user, command)))
        FailServiceCommand(k_Method, Err::NotCreated, k_Refused, k_LastOSError, file);

    const CommandResult reply = RunSystemctl({"enable", UnitName(service)});
    if (reply.result != 0) {
        File::Delete(file);
        FailServiceCommand(k_Method, Err::NotCreated, k_Refused, 0, reply.text);
    }
    LogSystem("Installed " + title + " (" + service + ") as service:\n\n" + command + "\n");
}

void RemoveService(CommandLine&, const String& service)
{
    constexpr const char* k_Method = "RemoveService";

    const Path file = UnitFile(service);
    if (!File::Exists(file))
        FailServiceCommand(k_Method, Err::NotOpened, "Could not open the service to remove it",
                           ENOENT);

    const CommandResult reply = RunSystemctl({"disable", UnitName(service)});
    if (reply.result != 0 || !File::Delete(file))
        FailServiceCommand(k_Method, Err::NotRemoved,
                           "Could not delete the service from the service control manager", 0,
                           reply.text);
    RunSystemctl({"daemon-reload"});
    LogSystem("Successfully removed service " + service);
}

UnitState GetUnitState(const String& service)
{
    const CommandResult reply =
        RunSystemctl({"show", "--property=ActiveState", "--value", UnitName(service)});
    for (const UnitStateName& row : k_UnitStateNames) {
        if (reply.text == row.name)
            return row.state;
    }
    return k_Unknown;
}

UnitState WaitForUnitState(const String& service, UnitState wanted, int seconds)
{
    constexpr float k_Interval = 0.25F;
    UnitState state = GetUnitState(service);
    for (int64 polls = int64{seconds} * 4; polls > 0 && state != wanted && state != k_Unknown;
         --polls) {
        Platform::Sleep(k_Interval);
        state = GetUnitState(service);
    }
    return state;
}

struct Change {
    const char* method;
    const char* verb;
    const char* done;
    UnitState wanted;
    int refused; // the error number to throw if systemctl fails
};

constexpr Change k_Start{"StartService", "start", "started", k_Running, Err::NotOpened};
constexpr Change k_Stop{"StopService", "stop", "stopped", k_Stopped, Err::TimedOut};

template <const Change& change>
void ChangeService(CommandLine& commandLine, const String& service)
{
    constexpr int k_NoSuchUnit = 5;
    const CommandResult reply = RunSystemctl({change.verb, "--no-block", UnitName(service)});
    if (reply.result == k_NoSuchUnit)
        FailServiceCommand(change.method, Err::NotOpened,
                           SFormat("Could not open the service to %s it", change.verb), 0,
                           reply.text);
    if (reply.result != 0)
        FailServiceCommand(change.method, change.refused,
                           SFormat("Could not %s the service", change.verb), 0, reply.text);

    if (commandLine.HasSwitch("Wait")) {
        constexpr int k_Seconds = 30;
        const UnitState state =
            WaitForUnitState(service, change.wanted, commandLine.GetArgument("Wait", 0, k_Seconds));
        if (state == k_Unknown)
            FailServiceCommand(change.method, change.refused,
                               SFormat("Could not %s the service", change.verb));
        if (state != change.wanted)
            FailServiceCommand(
                change.method, Err::TimedOut,
                SFormat("Timed out waiting for service to %s: %d", change.verb, state));
    }
    LogSystem(SFormat("Successfully %s service ", change.done) + service);
}

struct ServiceCommand {
    const char* name;
    const char* otherName;
    const char* verb;
    void (*run)(CommandLine& commandLine, const String& service);
};

/// If several are requested, only the first in this table runs.
constexpr ServiceCommand k_ServiceCommands[] = {
    {"InstallService", "InstallDaemon", "install", InstallService},
    {"RemoveService", "RemoveDaemon", "remove", RemoveService},
    {"StartService", "StartDaemon", "start", ChangeService<k_Start>},
    {"StopService", "StopDaemon", "stop", ChangeService<k_Stop>},
};

}

bool RunServiceCommand(CommandLine& commandLine, const String& service)
{
    _CallEntry here;

    for (const ServiceCommand& command : k_ServiceCommands) {
        if (!commandLine.HasSwitch(command.name) && !commandLine.HasSwitch(command.otherName))
            continue;
        LogStatus(SFormat("Attempting to %s service", command.verb));
        ConnectToServiceManager(command.name);
        command.run(commandLine, service);
        return true;
    }
    return false;
}

}
