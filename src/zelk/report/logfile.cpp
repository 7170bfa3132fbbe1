#include "report/logfile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>

#include "system/systemfile.h"

namespace zelk {
namespace {

/// Opens a file for appending. A new file is writable by all users, regardless of the umask.
_AutoHandle OpenLogFile(const String& systemName, int flags = 0)
{
    constexpr int k_Flags = O_WRONLY | O_APPEND | O_CLOEXEC;
    constexpr mode_t k_Mode = 0666;

    _AutoHandle created(open(systemName.c_str(), k_Flags | O_CREAT | O_EXCL, k_Mode));
    if (!created)
        return _AutoHandle(errno == EEXIST ? open(systemName.c_str(), k_Flags | flags) : -1);
    fchmod(created.Get(), k_Mode);
    return created;
}

/// A log can be a device or a FIFO, which must not be renamed or deleted.
bool IsSpecialFile(const String& systemName)
{
    struct stat info;
    return stat(systemName.c_str(), &info) == 0 && !S_ISREG(info.st_mode);
}

/// Marks the file as in use until the descriptor is closed, which includes the death of the process.
void MarkInUse(const _AutoHandle& file)
{
    // Each process locks a byte of its own, far past the end: on SMB shares locks block readers.
    constexpr off_t k_FirstMark = off_t{1} << 40;
    struct flock mark{};
    mark.l_type = F_WRLCK;
    mark.l_start = k_FirstMark + getpid();
    mark.l_len = 1;
    fcntl(file.Get(), F_OFD_SETLK, &mark);
}

bool IsInUse(const String& systemName)
{
    const _AutoHandle file(open(systemName.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    struct flock wholeFile{};
    wholeFile.l_type = F_RDLCK;
    return file && fcntl(file.Get(), F_OFD_GETLK, &wholeFile) == 0 && wholeFile.l_type != F_UNLCK;
}

/// Returns false, with errno set, on failure.
bool WriteAll(const _AutoHandle& file, std::string_view text)
{
    while (!text.empty()) {
        const ssize_t written = TEMP_FAILURE_RETRY(write(file.Get(), text.data(), text.size()));
        if (written <= 0)
            return false;
        text.remove_prefix(written);
    }
    return true;
}

/// Rotates a file that cannot be renamed, such as another user's in a sticky directory. Lines that
/// another program writes meanwhile can be lost.
void MoveText(const String& from, const String& to)
{
    const _AutoHandle copy = OpenLogFile(to, O_TRUNC);
    if (copy && WriteAll(copy, ReadSystemFile(from.c_str())))
        OpenLogFile(from, O_TRUNC);
}

}

bool LogFile::Begin(const Path& name, std::string_view beginning)
{
    const String systemName = name.SystemName();
    const String oldCopy = OldCopy(name).SystemName();
    const bool isCurrent = name == m_Name;
    const bool append = IsSpecialFile(systemName) || (!isCurrent && IsInUse(systemName));
    if (!append && rename(systemName.c_str(), oldCopy.c_str()) != 0 && errno != ENOENT && isCurrent)
        MoveText(systemName, oldCopy);

    _AutoHandle file = OpenLogFile(systemName);
    if (!file)
        return false;
    MarkInUse(file);
    m_File = std::move(file);
    m_Name = name;
    m_SystemName = systemName;
    WriteAll(m_File, beginning);
    return true;
}

void LogFile::Append(std::string_view lines)
{
    if (m_Name.Empty())
        return;
    if (!IsInPlace())
        Reopen();
    WriteAll(m_File, lines);
}

void LogFile::End()
{
    m_File.Close();
    m_Name.Clear();
}

bool LogFile::IsInPlace() const
{
    struct stat named;
    struct stat open;
    return stat(m_SystemName.c_str(), &named) == 0 && fstat(m_File.Get(), &open) == 0
        && named.st_ino == open.st_ino && named.st_dev == open.st_dev;
}

void LogFile::Reopen()
{
    std::error_code ignored;
    const std::filesystem::path name(m_SystemName.c_str());
    std::filesystem::create_directories(name.parent_path(), ignored);

    if (_AutoHandle file = OpenLogFile(m_SystemName)) {
        MarkInUse(file);
        m_File = std::move(file);
    }
}

void LogFile::MakeFolder(const Path& file)
{
    constexpr int k_SharedDirectoryMode = 01777; // sticky: users can delete only their own files
    file.Branch().MakeDir(k_SharedDirectoryMode);
}

bool LogFile::Remove(const Path& name)
{
    const String systemName = name.SystemName();
    return IsSpecialFile(systemName) || unlink(systemName.c_str()) == 0 || errno == ENOENT;
}

Path LogFile::OldCopy(const Path& name)
{
    return name.CutExtension() + "_old" + name.Extension(true);
}

bool LogFile::Replace(const Path& name, String text)
{
    text.Replace(k_NL, "\n").Replace("\n", k_NL);
    const _AutoHandle file = OpenLogFile(name.SystemName(), O_TRUNC);
    return file && WriteAll(file, text);
}

bool LogFile::Add(const Path& name, std::string_view text)
{
    const _AutoHandle file = OpenLogFile(name.SystemName());
    return file && WriteAll(file, text);
}

}
