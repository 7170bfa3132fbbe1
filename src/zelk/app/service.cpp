#include "app/service.h"

#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <cstddef>

#include <zelk/autohandle.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/platform.h>

namespace zelk {
namespace {

struct StateStrings {
    const char* name;
    const char* message; // in the sd_notify protocol
};

constexpr StateStrings k_StateStrings[] = {
    {"Start Pending", "STATUS=Starting"},
    {"Running", "READY=1\nSTATUS=Running"},
    {"Stop Pending", "STOPPING=1\nSTATUS=Stopping"},
};

/// Returns false, with errno set, on failure.
bool SendMessage(const String& socketName, std::string_view message)
{
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    if (socketName.Length() > static_cast<int>(sizeof address.sun_path)) {
        errno = ENAMETOOLONG;
        return false;
    }
    std::string_view(socketName).copy(address.sun_path, sizeof address.sun_path);
    if (address.sun_path[0] == '@') // the abstract namespace
        address.sun_path[0] = 0;

    const _AutoHandle socket(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    return sendto(socket.Get(), message.data(), message.size(), 0,
                  reinterpret_cast<sockaddr*>(&address),
                  offsetof(sockaddr_un, sun_path) + socketName.Length())
        >= 0;
}

}

bool ReportServiceState(ServiceState state)
{
    const StateStrings& strings = k_StateStrings[static_cast<int>(state)];
    const String socket = Platform::GetEnv("NOTIFY_SOCKET");
    const bool accepted = socket.Empty() || SendMessage(socket, strings.message);
    if (!accepted) {
        const int error = errno;
        LogError(SFormat("Failed to set service status!: %d", error)
                 + Exception::TranslateOSError(error));
    }
    LogStatus(String("ServiceStatus reports status ") + strings.name);
    return accepted;
}

void ReportServiceStart(CommandLine commandLine, const String& name)
{
    // Drop the password, which must not appear in the log.
    if (commandLine.RemoveSwitch("Password"))
        commandLine.AddSwitch("Password");
    const String parameters = commandLine.GetCurrentCommandLine();

    LogDebug("   ...   Preparing to start as service   ...");
    LogDebug("Storing Serivce commandline:\n\t" + parameters);
    LogSystem(name
              + " Executable about to start service control dispather for operation as a service.");
    ReportServiceState(ServiceState::StartPending);
    LogDebug("Executable starting with Service command line parameters:\n\t" + parameters);
}

}
