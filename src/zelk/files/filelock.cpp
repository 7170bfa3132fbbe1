#include "files/filelock.h"

#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

namespace zelk {

FileLock LockFile(int descriptor, const String& name)
{
    if (TEMP_FAILURE_RETRY(flock(descriptor, LOCK_EX | LOCK_NB)) != 0)
        return errno == EWOULDBLOCK ? FileLock::Busy : FileLock::Unsupported;

    struct stat locked, named;
    const bool same = fstat(descriptor, &locked) == 0 && lstat(name.c_str(), &named) == 0
        && locked.st_ino == named.st_ino && locked.st_dev == named.st_dev;
    return same ? FileLock::Taken : FileLock::Gone;
}

}
