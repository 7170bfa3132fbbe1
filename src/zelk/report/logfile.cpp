#include "report/logfile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <utility>

namespace zelk {
namespace {

int OpenLogFile(const String& systemName, int flags)
{
    // Others may read a log, whatever the user's mask says.
    constexpr mode_t k_Rights = 0644;

    const int descriptor =
        open(systemName.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC | flags, k_Rights);
    if (descriptor >= 0)
        fchmod(descriptor, k_Rights);
    return descriptor;
}

/// Logs may also go to a device, which must stay where it is.
bool IsPlainFile(const String& systemName)
{
    struct stat info;
    return stat(systemName.c_str(), &info) == 0 && S_ISREG(info.st_mode);
}

/// Stops early when the system takes no more.
void WriteAll(int descriptor, std::string_view text)
{
    while (!text.empty()) {
        const ssize_t written = write(descriptor, text.data(), text.size());
        if (written >= 0)
            text.remove_prefix(written);
        else if (errno != EINTR)
            return;
    }
}

bool WriteFile(const Path& name, const char* mode, std::string_view text)
{
    FILE* file = fopen(name.SystemName().c_str(), mode);
    if (!file)
        return false;
    fwrite(text.data(), 1, text.size(), file);
    return fclose(file) == 0;
}

}

bool LogFile::Begin(const Path& name, std::string_view beginning)
{
    const String systemName = name.SystemName();
    if (IsPlainFile(systemName))
        rename(systemName.c_str(), OldCopy(name).SystemName().c_str());

    const int descriptor = OpenLogFile(systemName, O_TRUNC);
    if (descriptor < 0)
        return false;
    Use(descriptor);
    m_Name = name;
    m_SystemName = systemName;
    WriteAll(m_Descriptor, beginning);
    return true;
}

void LogFile::Append(std::string_view lines)
{
    if (m_Name.Empty())
        return;
    if (!IsInPlace())
        Reopen();
    WriteAll(m_Descriptor, lines);
}

void LogFile::End()
{
    Use(-1);
    m_Name.Clear();
}

bool LogFile::IsInPlace() const
{
    struct stat named;
    struct stat open;
    return stat(m_SystemName.c_str(), &named) == 0 && fstat(m_Descriptor, &open) == 0
        && named.st_ino == open.st_ino && named.st_dev == open.st_dev;
}

void LogFile::Reopen()
{
    std::error_code ignored;
    const std::filesystem::path file(m_SystemName.c_str());
    std::filesystem::create_directories(file.parent_path(), ignored);

    const int descriptor = OpenLogFile(m_SystemName, 0);
    if (descriptor >= 0)
        Use(descriptor);
}

void LogFile::Use(int descriptor)
{
    if (const int before = std::exchange(m_Descriptor, descriptor); before >= 0)
        close(before);
}

void LogFile::MakeFolder(const Path& file)
{
    constexpr int k_SharedFolder = 01777; // each changes only what is theirs
    file.Branch().MakeDir(k_SharedFolder);
}

bool LogFile::Remove(const Path& name)
{
    const String systemName = name.SystemName();
    return !IsPlainFile(systemName) || unlink(systemName.c_str()) == 0;
}

Path LogFile::OldCopy(const Path& name)
{
    return name.CutExtension() + "_old" + name.Extension(true);
}

bool LogFile::Replace(const Path& name, std::string_view text)
{
    return WriteFile(name, "we", text);
}

bool LogFile::Add(const Path& name, std::string_view text)
{
    return WriteFile(name, "ae", text);
}

}
