#include <zelk/followedfile.h>

#include <fcntl.h>

#include <zelk/format.h>

namespace zelk {

int FollowedFile::Read(unsigned char* buffer, int count)
{
    // Checked before the read, because the last lines can arrive just before the file is replaced.
    const bool isReplaced =
        Exists(Filename()) && !IsSameFile(SFormat("/proc/self/fd/%d", Descriptor()), Filename());
    if (const int done = File::Read(buffer, count); done > 0)
        return done;

    if (isReplaced) {
        const int next = open(Filename().SystemName().c_str(), O_RDONLY | O_CLOEXEC);
        if (next < 0)
            return 0; // tried again by the next call
        SetToFile(next, k_Read, Path(Filename()));
    } else if (Size() < Seek(0, Stream::FromCurrent)) {
        Seek(0, Stream::FromBegin); // the file has been truncated
    } else {
        return 0;
    }
    return File::Read(buffer, count);
}

}
