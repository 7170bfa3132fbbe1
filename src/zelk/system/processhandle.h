#pragma once

#include <zelk/autohandle.h>

namespace zelk {

// These functions use pidfds. A pidfd always refers to the same process, whereas a process ID can
// be reused once its process has been reaped.

/// Returns an invalid handle if the process does not exist.
_AutoHandle OpenProcess(int id);

/// Sends SIGKILL. Returns false, with errno set, if permission is denied.
bool KillProcess(const _AutoHandle& process);

/// Returns false on timeout.
bool WaitForExit(const _AutoHandle& process, float seconds);

}
