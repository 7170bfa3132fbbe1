#include <zelk/regularfile.h>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace zelk {
namespace {

std::optional<RegularFile> Read(const Path& path, int flags)
{
    struct statx info;
    if (statx(AT_FDCWD, path.SystemName().c_str(), flags, STATX_BASIC_STATS, &info) != 0
        || !S_ISREG(info.stx_mode))
        return std::nullopt;
    const Time modified =
        Time().FromTimeT(info.stx_mtime.tv_sec) + std::chrono::nanoseconds(info.stx_mtime.tv_nsec);
    return RegularFile{info.stx_size, modified};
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

bool RegularFile::Delete(const Path& path)
{
    return unlink(path.SystemName().c_str()) == 0;
}

}
