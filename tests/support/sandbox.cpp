#include "support/sandbox.h"

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstddef>
#include <cstdlib>
#include <filesystem>
#include <stdexcept>
#include <system_error>

namespace test {
namespace {

constexpr const char* k_FolderVariable = "PLONIX_TEST_FOLDER";

/// Below the kernel's range of ephemeral ports.
constexpr int k_FirstPort = 12000;
constexpr int k_PortCount = 20000;

[[noreturn]] void Fail(const char* what)
{
    throw std::system_error(errno, std::generic_category(), what);
}

/// Removes `folder` after this process has exited. The cleanup process is detached and holds no
/// inherited descriptors, so it survives even if the test is killed.
void RemoveAtEnd(const std::string& folder)
{
    const int self = static_cast<int>(syscall(SYS_pidfd_open, getpid(), 0));
    if (self < 0)
        Fail("pidfd_open");

    const pid_t child = fork();
    if (child < 0)
        Fail("fork");

    if (child == 0) {
        setsid();
        if (fork() != 0)
            _exit(0);
        dup2(self, 0);
        close_range(1, ~0U, 0);

        pollfd end{0, POLLIN, 0};
        while (poll(&end, 1, -1) < 0 && errno == EINTR) {}
        std::error_code ignored;
        std::filesystem::remove_all(folder, ignored);
        _exit(0);
    }

    waitpid(child, nullptr, 0);
    close(self);
}

void SetFolder(const char* variable, const std::string& folder)
{
    std::filesystem::create_directories(folder);
    setenv(variable, folder.c_str(), 1);
}

bool IsFree(int port, int type)
{
    const int socket = ::socket(AF_INET, type | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    const bool free = bind(socket, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
    close(socket);
    return free;
}

/// Reserves the port by binding an abstract socket, which is released when the process exits.
bool Reserve(int port)
{
    const int socket = ::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    const std::string name = "plonix-test-port-" + std::to_string(port);
    name.copy(address.sun_path + 1, sizeof address.sun_path - 1);
    const socklen_t length = offsetof(sockaddr_un, sun_path) + 1 + name.size();
    if (bind(socket, reinterpret_cast<sockaddr*>(&address), length) == 0)
        return true;
    close(socket);
    return false;
}

}

void EnterSandbox(char** arguments)
{
    if (getenv(k_FolderVariable))
        return;

    std::string folder = std::filesystem::temp_directory_path() / "plonix-test-XXXXXX";
    if (!mkdtemp(folder.data()))
        Fail("mkdtemp");
    RemoveAtEnd(folder);

    SetFolder(k_FolderVariable, folder);
    SetFolder("PLONIX_MACHINE_FOLDER_BASE", folder + "/machine");
    SetFolder("PLONIX_USER_FOLDER_BASE", folder + "/user");
    SetFolder("HOME", folder + "/home");
    SetFolder("XDG_CONFIG_HOME", folder + "/home/.config");
    SetFolder("TMPDIR", folder + "/tmp");

    // Re-execute, because the libraries may have read the old values before `main`.
    const std::string program = std::filesystem::read_symlink("/proc/self/exe");
    execv(program.c_str(), arguments);
    Fail("execv");
}

std::string Folder()
{
    return getenv(k_FolderVariable);
}

int FreePort()
{
    for (int i = 0; i < k_PortCount; i++) {
        const int port = k_FirstPort + (getpid() * 16 + i) % k_PortCount;
        // Reserve first: IsFree binds the port briefly, which must not happen to another test's.
        if (Reserve(port) && IsFree(port, SOCK_STREAM) && IsFree(port, SOCK_DGRAM))
            return port;
    }
    throw std::runtime_error("No port is free");
}

std::string Program(const std::string& name)
{
    return std::string(TEST_PROGRAMS) + "/" + name;
}

}
