#include "files/replacement.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdio>

#include <zelk/calltrace.h>
#include <zelk/filestream.h>
#include <zelk/format.h>

#include "files/filelock.h"

namespace zelk {
namespace {

String DirectoryOf(const String& name)
{
    return name.Contains("/") ? name.Left(name.ReverseFind('/') + 1) : String("./");
}

/// Applies the kernel's fs.protected_symlinks rule. Otherwise any user could place a link in a
/// world-writable directory and choose which of our files is overwritten.
bool MayFollow(const struct stat& link, const String& folder)
{
    constexpr mode_t k_SharedDirectory = S_ISVTX | S_IWOTH;
    struct stat info;
    return link.st_uid == geteuid()
        || (stat(folder.c_str(), &info) == 0
            && ((info.st_mode & k_SharedDirectory) != k_SharedDirectory
                || link.st_uid == info.st_uid));
}

/// Resolves symbolic links, so that the target is replaced and the link stays. Returns an empty
/// string and sets errno on failure.
String FollowLinks(String name)
{
    constexpr int k_MaxLinks = 40; // the kernel's limit
    for (int i = 0; i < k_MaxLinks; ++i) {
        const _AutoHandle link(open(name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
        struct stat info;
        if (!link || fstat(link.Get(), &info) != 0 || !S_ISLNK(info.st_mode))
            return name;

        const String folder = DirectoryOf(name);
        if (!MayFollow(info, folder)) {
            errno = EACCES;
            return String();
        }
        char target[PATH_MAX];
        const ssize_t length = readlinkat(link.Get(), "", target, sizeof target);
        if (length <= 0)
            return String();
        name = (*target == '/' ? "" : folder) + String(target, length);
    }
    errno = ELOOP;
    return String();
}

/// A running writer holds the lock on its temporary file, so an unlocked one is stale.
void RemoveIfStale(const String& name)
{
    const _AutoHandle file(open(name.c_str(), O_WRONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    if (file && LockFile(file.Get(), name) == FileLock::Taken)
        unlink(name.c_str());
}

/// rename() does not check the permissions of the file it replaces. Sets errno on failure.
bool IsWritableFile(const String& name, const struct stat& info)
{
    if (S_ISREG(info.st_mode))
        return euidaccess(name.c_str(), W_OK) == 0;
    errno = S_ISDIR(info.st_mode) ? EISDIR : ENOTSUP;
    return false;
}

/// Best effort: only root may change the owner, but other users can often keep the group.
void CopyOwner(int file, const struct stat& old)
{
    if (fchown(file, old.st_uid, old.st_gid) != 0)
        static_cast<void>(fchown(file, -1, old.st_gid) == 0);
}

/// Makes a rename durable. It is not an error if the directory is unreadable or its file system
/// cannot sync directories.
bool SyncDirectory(const String& path)
{
    const _AutoHandle directory(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    return !directory || fsync(directory.Get()) == 0 || errno == EINVAL || errno == ENOTSUP;
}

/// Remembers a failed write, which Close only logs and which the writer may have caught.
class CheckedOutFile final : public OutFile {
public:
    explicit CheckedOutFile(bool binaryString) : OutFile(Path(), File::k_Rewrite, binaryString) {}

    bool Failed() const { return m_Failed; }

private:
    void Status(int code) override
    {
        OutFile::Status(code);
        m_Failed |= code == StatusEnded;
    }

    bool m_Failed = false;
};

}

bool RenameNoReplace(const String& from, const String& to)
{
    if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0)
        return true;
    if (errno != EINVAL)
        return false;

    // The file system lacks RENAME_NOREPLACE. link() never replaces a file either, but it does not
    // work for directories, which need a separate check.
    if (link(from.c_str(), to.c_str()) == 0)
        return unlink(from.c_str()) == 0;
    struct stat info;
    if (lstat(to.c_str(), &info) == 0) {
        errno = EEXIST;
        return false;
    }
    return rename(from.c_str(), to.c_str()) == 0;
}

Replacement::~Replacement()
{
    if (!m_Name.Empty())
        unlink(m_Name.c_str());
}

bool Replacement::Begin(const Path& file, mode_t defaultMode, std::optional<mode_t> exactMode)
{
    m_Target = FollowLinks(file.SystemName());
    if (m_Target.Empty())
        return false;

    struct stat old;
    if (lstat(m_Target.c_str(), &old) == 0) {
        exactMode = exactMode.value_or(old.st_mode & ACCESSPERMS);
        if (!IsWritableFile(m_Target, old) || !Create(*exactMode))
            return false;
        CopyOwner(m_File.Get(), old);
    } else if (errno != ENOENT || !Create(exactMode.value_or(defaultMode))) {
        return false;
    }

    // Restores the bits that the umask removed. A failure leaves the file more private, not less.
    if (exactMode)
        fchmod(m_File.Get(), *exactMode);
    return true;
}

bool Replacement::Create(mode_t mode)
{
    constexpr int k_MaxWriters = 100; // concurrent writers of one file
    constexpr int k_MaxLeafLength = 200; // leaves room for the prefix and suffix

    const String folder = DirectoryOf(m_Target);
    const String leaf = m_Target.Mid(m_Target.ReverseFind('/') + 1, k_MaxLeafLength);
    for (int i = 0; i < k_MaxWriters; ++i) {
        const String name = folder + "." + leaf + SFormat(".new%d", i);
        RemoveIfStale(name);

        _AutoHandle file(
            open(name.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, mode | S_IRUSR | S_IWUSR));
        if (!file && errno != EEXIST)
            return false;
        if (!file)
            continue;

        // Without lock support stale files are never removed, but writing still works.
        const FileLock lock = LockFile(file.Get(), name);
        if (lock == FileLock::Taken || lock == FileLock::Unsupported) {
            m_Name = name;
            m_File = std::move(file);
            return true;
        }
    }
    return false;
}

bool Replacement::Commit(bool mayReplace)
{
    const bool renamed = mayReplace ? rename(m_Name.c_str(), m_Target.c_str()) == 0
                                    : RenameNoReplace(m_Name, m_Target);
    if (!renamed)
        return false;
    m_Name.Clear();
    return SyncDirectory(DirectoryOf(m_Target));
}

void ReplaceFile(const Path& file, const std::function<void(OutFile&)>& write, bool binaryString,
                 int permissions)
{
    _CallEntry here;

    const auto fail = [&](int error, const char* message, int osError) {
        FileException::Throw(file, "File", "ReplaceFile", error, message, LogLevel::Error, osError);
    };

    Replacement replacement;
    const auto exactMode = permissions != 0 ? std::optional<mode_t>(permissions) : std::nullopt;
    if (!replacement.Begin(file, DEFFILEMODE, exactMode))
        fail(Err::NotOpened, "Could not open file", k_LastOSError);

    CheckedOutFile out(binaryString);
    out.SetToFile(_AutoHandle(replacement.Descriptor()).Release(), file);
    try {
        write(out);
        out.Flush();
    } catch (...) {
        out.Close(/*noFlush=*/true);
        throw;
    }
    if (out.Failed())
        fail(Err::WriteFailed, "Could not write the whole file", 0);
    // The writer may have closed the stream's descriptor, so sync through our own.
    if (fsync(replacement.Descriptor().Get()) != 0 && errno != EINVAL)
        fail(Err::WriteFailed, "Could not write the file to the disk", k_LastOSError);
    if (!replacement.Commit())
        fail(Err::WriteFailed, "Could not replace the file", k_LastOSError);
}

}
