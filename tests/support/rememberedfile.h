#pragma once

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <string>

namespace test {

/// While it exists, a file seems to stay as it was, as on an NFS client while another machine writes to
/// it. Only a caller that demands it gets the current status.
class RememberedFile {
public:
    explicit RememberedFile(const std::string& path) : m_Path(path)
    {
        syscall(SYS_statx, AT_FDCWD, path.c_str(), 0, STATX_BASIC_STATS, &m_Status);
        s_Current = this;
    }
    ~RememberedFile() { s_Current = nullptr; }
    RememberedFile(const RememberedFile&) = delete;
    RememberedFile& operator=(const RememberedFile&) = delete;

    static const struct statx* Find(const std::string& path)
    {
        return s_Current && s_Current->m_Path == path ? &s_Current->m_Status : nullptr;
    }

private:
    static inline const RememberedFile* s_Current = nullptr;

    const std::string m_Path;
    struct statx m_Status{};
};

}

/// Replaces the function of the C library.
extern "C" [[gnu::used]] inline int statx(int directory, const char* path, int flags, unsigned mask,
                                          struct statx* status) noexcept
{
    const struct statx* remembered = test::RememberedFile::Find(path);
    if (!remembered || flags & AT_STATX_FORCE_SYNC)
        return syscall(SYS_statx, directory, path, flags, mask, status);
    *status = *remembered;
    return 0;
}
