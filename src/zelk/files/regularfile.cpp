#include <zelk/regularfile.h>

#include <sys/stat.h>
#include <unistd.h>

namespace zelk {

std::optional<RegularFile> RegularFile::Find(const Path& path)
{
    struct stat info;
    if (stat(path.SystemName().c_str(), &info) != 0 || !S_ISREG(info.st_mode))
        return std::nullopt;
    const Time modified =
        Time().FromTimeT(info.st_mtim.tv_sec) + std::chrono::nanoseconds(info.st_mtim.tv_nsec);
    return RegularFile{static_cast<uint64>(info.st_size), modified};
}

bool RegularFile::Delete(const Path& path)
{
    return unlink(path.SystemName().c_str()) == 0;
}

}
