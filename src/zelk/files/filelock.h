#pragma once

#include <zelk/string.h>

namespace zelk {

enum class FileLock {
    Taken, // the caller now holds the lock
    Busy, // another descriptor holds the lock
    Gone, // the file was deleted or replaced after it was opened
    Unsupported // the file system does not support locks
};

/// Tries to lock an open file exclusively. The lock is released when the descriptor is closed, even
/// if the process is killed.
FileLock LockFile(int descriptor, const String& name);

}
