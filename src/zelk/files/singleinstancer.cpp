#include <zelk/singleinstancer.h>

#include <fcntl.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <mutex>

#include <zelk/calltrace.h>
#include <zelk/console.h>
#include <zelk/file.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/tokenizer.h>

#include "files/filelock.h"
#include "system/systemfile.h"

namespace zelk {
namespace {

/// The lock files held by this process. The process ID in a file cannot tell us that, because a
/// process in another container may have the same ID.
class HeldLockFiles {
public:
    static HeldLockFiles& Get()
    {
        static auto& held = *new HeldLockFiles;
        return held;
    }

    void Add(const String& name)
    {
        std::lock_guard hold(m_Lock);
        m_Names.insert(name);
    }
    void Remove(const String& name)
    {
        std::lock_guard hold(m_Lock);
        m_Names.erase(name);
    }
    bool Contains(const String& name)
    {
        std::lock_guard hold(m_Lock);
        return m_Names.contains(name);
    }

private:
    std::mutex m_Lock;
    set<String> m_Names;
};

double ToSeconds(const timespec& time)
{
    return time.tv_sec + time.tv_nsec / 1e9;
}

double ReadClock(clockid_t clock)
{
    timespec now;
    clock_gettime(clock, &now);
    return ToSeconds(now);
}

/// Returns the process ID in the lock file, or 0 if there is none.
pid_t ReadOwner(int file)
{
    char text[32] = {};
    return pread(file, text, sizeof text - 1, 0) > 0 ? std::max(String(text).Int(), 0) : 0;
}

/// Returns true if the process is alive and started before the file was written. Some programs only
/// write their ID and do not lock the file, and the kernel may since have reused that ID.
bool MayBeOwner(pid_t process, int file)
{
    if (process == 0 || process == getpid() || (kill(process, 0) != 0 && errno == ESRCH))
        return false;

    // Fields are counted from after the command name, which can contain any character.
    constexpr int stateField = 0, startField = 19;
    const String status = ReadSystemFile(SFormat("/proc/%d/stat", process).c_str());
    const StringTokenizer fields(status.RightLast(") "), ' ');
    if (fields.Count() <= startField)
        return true; // it exists, but its details are hidden from us
    if (fields.GetChunk(stateField) == "Z")
        return false;

    constexpr double clockTolerance = 1;
    struct stat info;
    fstat(file, &info);
    const double processAge =
        ReadClock(CLOCK_BOOTTIME) - fields.GetChunk(startField).Float64() / sysconf(_SC_CLK_TCK);
    return processAge + clockTolerance > ReadClock(CLOCK_REALTIME) - ToSeconds(info.st_mtim);
}

/// Writes in place, because the file may belong to another user and cannot be replaced.
void WriteOwner(int file, const Path& name)
{
    constexpr mode_t k_WorldWritable = DEFFILEMODE;
    if (ftruncate(file, 0) != 0 || dprintf(file, "%d\r\n", getpid()) < 0)
        LogWarning("Unable to write into lock file: " + name);
    struct stat info;
    if (fstat(file, &info) == 0 && (info.st_mode & ACCESSPERMS) != k_WorldWritable
        && fchmod(file, k_WorldWritable) != 0)
        LogWarning("Unable to change lock file permissions: " + name);
}

}

SingleInstancer::~SingleInstancer()
{
    Release();
}

bool SingleInstancer::Create(const String& lockFile)
{
    _CallEntry here;

    Release();
    m_File = Path(lockFile).MakeAbsolute();
    m_Owned = TakeLock();
    m_Tried = true;
    if (!m_Owned)
        LogFatal(m_Refusal);
    return m_Owned;
}

bool SingleInstancer::TakeLock()
{
    const String name = m_File.SystemName();
    if (HeldLockFiles::Get().Contains(name))
        return true; // held by another SingleInstancer in this process
    for (;;) {
        _AutoHandle file(open(name.c_str(), O_RDWR | O_NOFOLLOW | O_CLOEXEC));
        if (!file && errno == ENOENT)
            file =
                _AutoHandle(open(name.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, DEFFILEMODE));
        if (!file && errno == EEXIST)
            continue; // another process created it first; compete for the lock
        if (!file)
            FileException::Throw(m_File, "SingleInstancer", "Create", Err::NotOpened,
                                 "Could not open lock file", LogLevel::Error, k_LastOSError);

        const FileLock lock = LockFile(file.Get(), name);
        if (lock == FileLock::Gone)
            continue; // its owner has just deleted it

        const pid_t owner = ReadOwner(file.Get());
        if (lock == FileLock::Busy || MayBeOwner(owner, file.Get())) {
            m_Refusal = "Cannot start multiple instances of " + m_File.Leaf(false)
                + SFormat(". It is already running as process %d, which holds ", owner) + m_File;
            return false;
        }
        LogDebug("SingleInstancer Creating lock file: " + m_File);
        WriteOwner(file.Get(), m_File);
        HeldLockFiles::Get().Add(name);
        m_Lock = std::move(file);
        return true;
    }
}

bool SingleInstancer::ClaimMachine(const String& program)
{
    const Path& machineDir = File::GetMachineDir();
    const bool claimed =
        Create((File::Exists(machineDir) ? machineDir : File::GetTempDir()) / program + ".lock");
    if (!claimed)
        stdErr.PutLine(m_Refusal);
    return claimed;
}

bool SingleInstancer::Owned() const
{
    if (!m_Tried)
        Exception::Throw("SingleInstancer", "Owned", Err::WrongState,
                         "You must try to create this object before using it");
    return m_Owned;
}

void SingleInstancer::Release()
{
    // Unlink before unlocking, so that a process that has already opened the file sees it is gone.
    if (m_Lock) {
        LogDebug("Releasing SingleInstancer lock file: " + m_File);
        const String name = m_File.SystemName();
        // In a sticky directory only the file's owner can delete it, so others empty it instead.
        if (unlink(name.c_str()) != 0 && ftruncate(m_Lock.Get(), 0) != 0)
            LogWarning("The lock file stays: " + m_File);
        HeldLockFiles::Get().Remove(name);
        m_Lock.Close();
    }
    m_File.Clear();
    m_Tried = m_Owned = false;
}

}
