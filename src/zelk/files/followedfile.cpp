#include <zelk/followedfile.h>

#include <fcntl.h>

#include <zelk/format.h>

namespace zelk {

int FollowedFile::Read(unsigned char* buffer, int count)
{
    // Checked before the read, because the last lines can arrive just before the file is replaced.
    const bool isCurrent = IsSameFile(SFormat("/proc/self/fd/%d", Descriptor()), Filename());
    if (const int done = File::Read(buffer, count); done > 0)
        return done;

    if (isCurrent) {
        if (Size() >= Seek(0, Stream::FromCurrent))
            return 0;
        Seek(0, Stream::FromBegin); // the file has been truncated
    } else {
        const int next = open(Filename().SystemName().c_str(), O_RDONLY | O_CLOEXEC);
        if (next < 0)
            return 0; // it does not exist yet
        SetToFile(next, k_Read, Path(Filename()));
    }
    return File::Read(buffer, count);
}

}
