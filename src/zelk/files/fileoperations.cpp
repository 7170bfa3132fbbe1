#include <zelk/file.h>

#include <dirent.h>
#include <fcntl.h>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <limits>

#include <zelk/application.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/time.h>

#include "files/replacement.h"

namespace zelk {
namespace {

bool IsDots(std::string_view name)
{
    return name == "." || name == "..";
}

bool FailToDelete(const Path& path, const char* message, bool throwOnError)
{
    if (throwOnError)
        FileException::Throw(path, "File", "Delete", Err::CallFailed, message, LogLevel::Error,
                             k_LastOSError);
    return false;
}

/// With a trailing separator, a symbolic link would resolve to its target directory.
String EntryName(const Path& path)
{
    String name = path.SystemName();
    while (name.Length() > 1 && name.EndsWith("/"))
        name = name.Left(name.Length() - 1);
    return name;
}

/// Works relative to the open directory `folder`, so that a concurrent change to a symbolic link
/// cannot redirect the deletion. `path` is used only in exceptions.
bool DeleteEntry(int folder, const char* name, const Path& path, bool throwOnError)
{
    struct stat info;
    const bool isFolder =
        fstatat(folder, name, &info, AT_SYMLINK_NOFOLLOW) == 0 && S_ISDIR(info.st_mode);
    if (!isFolder)
        return unlinkat(folder, name, 0) == 0
            || FailToDelete(path, "Failed to delete", throwOnError);

    _AutoHandle opened(openat(folder, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    const std::unique_ptr<DIR, int (*)(DIR*)> entries(opened ? fdopendir(opened.Get()) : nullptr,
                                                      closedir);
    if (!entries)
        return FailToDelete(path, "Failed to delete", throwOnError);
    opened.Release();

    bool all = true;
    while (const dirent* entry = readdir(entries.get())) {
        if (!IsDots(entry->d_name))
            all &= DeleteEntry(dirfd(entries.get()), entry->d_name, path / entry->d_name,
                               throwOnError);
    }
    return all
        && (unlinkat(folder, name, AT_REMOVEDIR) == 0
            || FailToDelete(path, "Failed to remove directory", throwOnError));
}

/// Returns the number of bytes copied, or 0 at the end of the file.
ssize_t CopyChunk(int from, int to)
{
    constexpr size_t part = 1 << 30;
    // copy_file_range allows a server-side copy. Some file systems reject it or report end of file
    // too early, so fall back to sendfile.
    const ssize_t count = copy_file_range(from, nullptr, to, nullptr, part, 0);
    return count > 0 ? count : sendfile(to, from, nullptr, part);
}

/// Returns false and sets errno on failure.
bool CopyAtomically(const Path& from, const Path& to, bool mayReplace)
{
    struct stat info;
    if (!mayReplace && lstat(to.SystemName().c_str(), &info) == 0) {
        errno = EEXIST; // fail before copying any data
        return false;
    }

    // A device can be endless, and opening a FIFO blocks until it has a writer.
    if (stat(from.SystemName().c_str(), &info) == 0 && !S_ISREG(info.st_mode)) {
        errno = S_ISDIR(info.st_mode) ? EISDIR : EINVAL;
        return false;
    }

    const _AutoHandle source(open(from.SystemName().c_str(), O_RDONLY | O_CLOEXEC));
    Replacement copy;
    if (!source || fstat(source.Get(), &info) != 0 || !copy.Begin(to, info.st_mode & ACCESSPERMS))
        return false;

    const int target = copy.Descriptor().Get();
    ssize_t count;
    while ((count = CopyChunk(source.Get(), target)) > 0) {}

    if (count != 0)
        return false;

    // On a Samba mount, new files can belong to another user, who alone may set their times.
    const timespec times[] = {info.st_atim, info.st_mtim};
    return (futimens(target, times) == 0 || errno == EPERM) && fsync(target) == 0
        && copy.Commit(mayReplace);
}

/// Returns a name template for mkdtemp and mkostemp.
std::string TempNamePattern(const Path& folder, const String& prefix)
{
    const Path base = folder.Empty() ? File::GetTempDir() : folder;
    std::as_const(base).MakeDir();
    const Path name = base / (prefix.Empty() ? Application::GetAppName() : prefix);
    return name.SystemName() + "XXXXXX";
}

/// Follows a failed rename. Throws unless the cause was that `to` is on another file system.
void MoveByCopying(const Path& from, const Path& to, bool replace)
{
    if (errno != EXDEV || !CopyAtomically(from, to, replace) || !File::Delete(from))
        FileException::Throw(from, "File", "Move", Err::CallFailed, to, LogLevel::Error,
                             k_LastOSError);
}

}

bool File::Exists(const Path& path)
{
    struct stat info;
    return stat(path.SystemName().c_str(), &info) == 0;
}

bool File::IsDirectory(const Path& path, bool throwOnError)
{
    struct stat info;
    if (stat(path.SystemName().c_str(), &info) == 0)
        return S_ISDIR(info.st_mode);
    if (throwOnError)
        FileException::Throw(path, "File", "IsDirectory", Err::CallFailed,
                             "Cannot get attributes of this file", LogLevel::Error, k_LastOSError);
    return false;
}

bool File::IsSymbolicLink(const Path& path)
{
    struct stat info;
    return lstat(EntryName(path).c_str(), &info) == 0 && S_ISLNK(info.st_mode);
}

void File::RefreshDirectory(const Path& directory)
{
    const _AutoHandle opened(
        open(directory.SystemName().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    // The directory can be one of the names that are remembered as missing.
    if (!opened && !directory.Empty())
        RefreshDirectory(directory.Branch());
}

bool File::IsDotOrDotDot(const Path& path)
{
    return IsDots(path.Leaf());
}

int64 File::Size(const Path& path)
{
    if (path.Dequote().Empty())
        return -1;
    struct stat info;
    int error = stat(path.SystemName().c_str(), &info) == 0 ? 0 : errno;
    if (error == 0 && S_ISDIR(info.st_mode))
        error = EISDIR;
    if (error == 0)
        return info.st_size;

    LogWarning(Exception::TranslateOSError(error)
               + SFormat(" (%d) when trying to open for size: ", error) + path);
    return -1;
}

bool File::CreateLink(const Path& link, const Path& target)
{
    return symlink(target.SystemName().c_str(), EntryName(link).c_str()) == 0
        || IsSameFile(link, target);
}

bool File::Delete(const Path& path, bool throwOnError)
{
    _CallEntry here;

    return DeleteEntry(AT_FDCWD, EntryName(path).c_str(), path, throwOnError);
}

bool File::RemoveEmptyDirectory(const Path& path)
{
    _CallEntry here;

    const String name = EntryName(path);
    if (rmdir(name.c_str()) == 0)
        return true;
    const bool expected = errno == ENOTEMPTY || errno == EEXIST || errno == ENOENT;
    return FailToDelete(path, "Failed to remove directory", /*throwOnError=*/!expected);
}

void File::Move(const Path& from, const Path& to)
{
    _CallEntry here;

    if (!RenameNoReplace(from.SystemName(), to.SystemName()))
        MoveByCopying(from, to, /*replace=*/false);
}

void File::MoveReplacing(const Path& from, const Path& to)
{
    _CallEntry here;

    if (rename(from.SystemName().c_str(), to.SystemName().c_str()) != 0)
        MoveByCopying(from, to, /*replace=*/true);
}

bool File::IsSameFile(const Path& first, const Path& second)
{
    struct stat a, b;
    return stat(first.SystemName().c_str(), &a) == 0 && stat(second.SystemName().c_str(), &b) == 0
        && a.st_dev == b.st_dev && a.st_ino == b.st_ino;
}

void File::Copy(const Path& from, const Path& to, bool failIfExists)
{
    _CallEntry here;

    const auto fail = [&](const Path& file, int error, const String& message, int osError) {
        FileException::Throw(file, "File", "Copy", error, message, LogLevel::Error, osError);
    };
    if (from.Empty())
        fail(from, Err::BadArgument, "Copy operation missing source file", 0);
    if (to.Empty())
        fail(to, Err::BadArgument, "Copy operation missing target file", 0);
    if (IsDirectory(from, true))
        fail(from, Err::WrongState, "Cannot copy directories", 0);

    const Path target = IsDirectory(to) ? to / from.Leaf() : to;
    if (!CopyAtomically(from, target, !failIfExists))
        fail(from, Err::CallFailed, "Failed to Copy to: " + target, k_LastOSError);
}

void File::SetModified(const Path& path, const Time& time)
{
    // The earliest time that all common file systems can store is in 1901.
    constexpr int64 k_Earliest = std::numeric_limits<int32_t>::min();
    const timespec times[] = {{.tv_sec = 0, .tv_nsec = UTIME_OMIT},
                              {.tv_sec = std::max(time.ToTimeT(), k_Earliest),
                               .tv_nsec = time.Millisecond() * 1'000'000}};
    utimensat(AT_FDCWD, path.SystemName().c_str(), times, AT_SYMLINK_NOFOLLOW);
}

Path File::CreateTempDir(const Path& folder, const String& prefix)
{
    _CallEntry here;

    std::string name = TempNamePattern(folder, prefix);
    if (!mkdtemp(name.data()))
        FileException::Throw(name, "File", "CreateTempDir", Err::NotCreated,
                             "Could not create temporary directory", LogLevel::Error,
                             k_LastOSError);
    return name + '/';
}

std::unique_ptr<File> File::CreateTempFile(const Path& folder, const String& prefix)
{
    _CallEntry here;

    std::string name = TempNamePattern(folder, prefix);
    const int descriptor = mkostemp(name.data(), O_CLOEXEC);
    if (descriptor < 0)
        FileException::Throw(name, "File", "CreateTempFile", Err::NotOpened,
                             "Could not generate unique temporary file name", LogLevel::Error,
                             k_LastOSError);
    auto file = std::make_unique<File>();
    file->SetToFile(descriptor, k_Rewrite, name);
    return file;
}

}
