#include <zelk/regularfile.h>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include <zelk/autohandle.h>

namespace zelk {
namespace {

std::optional<RegularFile> Read(const Path& path, int flags)
{
    struct statx info;
    if (statx(AT_FDCWD, path.SystemName().c_str(), flags, STATX_BASIC_STATS, &info) != 0
        || !S_ISREG(info.stx_mode))
        return std::nullopt;
    // Only a time without a fraction has no milliseconds. Others are rounded down, as by file systems that
    // store fewer digits of a copy's time.
    const uint32_t nanoseconds = info.stx_mtime.tv_nsec;
    const uint32_t milliseconds = nanoseconds == 0 ? 0 : std::max(nanoseconds / 1'000'000, 1u);
    const Time second = Time().FromTimeT(info.stx_mtime.tv_sec);
    return RegularFile{info.stx_size, second + std::chrono::milliseconds(milliseconds)};
}

}

std::optional<RegularFile> RegularFile::Find(const Path& path)
{
    const auto found = Read(path, AT_STATX_SYNC_AS_STAT);
    return found && found->size == 0 ? FindCurrent(path) : found;
}

std::optional<RegularFile> RegularFile::FindCurrent(const Path& path)
{
    return Read(path, AT_STATX_FORCE_SYNC);
}

int RegularFile::FindLostData(const Path& path)
{
    if (!Read(path, AT_STATX_SYNC_AS_STAT))
        return 0;
    const _AutoHandle file(open(path.SystemName().c_str(), O_RDONLY | O_CLOEXEC));
    if (!file || fsync(file.Get()) == 0)
        return 0;
    // Other errors can mean that the file system has no fsync.
    return errno == ENOSPC || errno == EDQUOT || errno == EIO ? errno : 0;
}

bool RegularFile::Delete(const Path& path)
{
    return unlink(path.SystemName().c_str()) == 0;
}

bool RegularFile::IsUpToDate(const RegularFile& source) const
{
    return modified.Millisecond() != 0 ? modified >= source.modified
                                       : modified.ToTimeT() >= source.modified.ToTimeT();
}

}
