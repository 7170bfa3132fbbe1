#pragma once

#include <zelk/string.h>

namespace zelk {

enum class FileLock {
    Taken, // by us
    Busy, // somebody else has it
    Gone, // the name stands for another file by now, or for none
    Unsupported // by the file system
};

/// Locks an open file for its descriptor; the lock ends with that, also when the process is killed.
FileLock LockFile(int descriptor, const String& name);

}
