#pragma once

#include <zelk/autohandle.h>

namespace zelk {

// A handle stands for its process for good, while the system gives a process's ID to another one
// once it has ended and was waited for.

/// Empty when there is no such process.
_AutoHandle OpenProcess(int id);

/// False, with errno, when this program may not.
bool KillProcess(const _AutoHandle& process);

/// False when the process still runs after `seconds`.
bool WaitForEnd(const _AutoHandle& process, float seconds);

}
