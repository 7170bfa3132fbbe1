#include "system/processhandle.h"

#include <poll.h>
#include <signal.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>

namespace zelk {

_AutoHandle OpenProcess(int id)
{
    return _AutoHandle(static_cast<int>(syscall(SYS_pidfd_open, id, 0)));
}

bool KillProcess(const _AutoHandle& process)
{
    return syscall(SYS_pidfd_send_signal, process.Get(), SIGKILL, nullptr, 0) == 0
        || errno == ESRCH;
}

bool WaitForExit(const _AutoHandle& process, float seconds)
{
    pollfd wanted{process.Get(), POLLIN, 0};
    return TEMP_FAILURE_RETRY(poll(&wanted, 1, static_cast<int>(seconds * 1000))) > 0;
}

}
