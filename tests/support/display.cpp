#include "support/display.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <stdexcept>
#include <system_error>
#include <utility>

#include <zelk/platform.h>

namespace test {

void StartDisplay()
{
    int lifetime[2]; // the display ends when this process closes its end
    int answer[2];
    if (pipe2(lifetime, O_CLOEXEC) != 0 || pipe2(answer, O_CLOEXEC) != 0)
        throw std::system_error(errno, std::generic_category(), "pipe2");

    const pid_t child = fork();
    if (child < 0)
        throw std::system_error(errno, std::generic_category(), "fork");
    if (child == 0) {
        dup2(lifetime[0], STDIN_FILENO);
        dup2(answer[1], STDOUT_FILENO);
        execl(XRUN, XRUN, "sh", "-c", "echo $DISPLAY; exec cat >/dev/null", nullptr);
        _exit(127);
    }
    close(lifetime[0]);
    close(answer[1]);

    char display[32] = "";
    FILE* reply = fdopen(answer[0], "r");
    const bool started = fscanf(reply, "%31s", display) == 1;
    fclose(reply);
    if (!started)
        throw std::runtime_error("The private display does not start");

    const std::pair<const char*, const char*> variables[] = {
        {"GTK_THEME", ""},
        {"WAYLAND_DISPLAY", ""},
        {"DISPLAY", display},
        {"GDK_BACKEND", "x11"},
        {"NO_AT_BRIDGE", "1"},
        {"LC_ALL", "C.UTF-8"},
        {"DBUS_SESSION_BUS_ADDRESS", "disabled:"}};
    for (const auto& [name, value] : variables) {
        *value ? setenv(name, value, 1) : unsetenv(name);
        zelk::Platform::SetEnv(name, value); // for programs that the test starts
    }
}

}
