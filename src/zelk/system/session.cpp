#include "system/session.h"

#include <dirent.h>
#include <fcntl.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <map>
#include <optional>
#include <utility>

#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/guarded.h>

#include "system/processhandle.h"
#include "system/systemfile.h"

namespace zelk {
namespace {

/// Calls `visit(id, session)` for each process, including zombies, in ascending order of ID. The
/// session is negative for a process that has just disappeared. Returns false if /proc cannot be
/// read.
template <class Visit>
bool VisitProcesses(Visit visit)
{
    const _AutoHandle processes(open("/proc", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    // The buffer is small, so that a process is visited before it can fork and exit.
    alignas(dirent64) char entries[256];
    ssize_t size;
    while ((size = getdents64(processes.Get(), entries, sizeof entries)) > 0) {
        for (const char* next = entries; next < entries + size;) {
            const auto* entry = reinterpret_cast<const dirent64*>(next);
            if (const int id = std::atoi(entry->d_name))
                visit(id, getsid(id));
            next += entry->d_reclen;
        }
    }
    return size == 0;
}

/// The result of one scan of /proc.
class ProcessTable {
public:
    /// Scans again if the table is older than `maxAge`. Returns false if /proc cannot be read.
    bool Refresh(std::chrono::milliseconds maxAge)
    {
        const auto now = std::chrono::steady_clock::now();
        if (now < m_Scanned + maxAge)
            return true;

        m_Members.clear();
        const bool complete =
            VisitProcesses([&](int id, int session) { m_Members.emplace(session, id); });
        m_Scanned = complete ? now : k_Never;
        return complete;
    }

    /// Returns the IDs in ascending order. The leader is included even if it is newer than the scan.
    set<int> MembersOf(int session) const
    {
        set<int> ids{session};
        for (auto [member, end] = m_Members.equal_range(session); member != end; ++member)
            ids.insert(member->second);
        return ids;
    }

private:
    static constexpr auto k_Never = std::chrono::steady_clock::time_point::min();

    std::multimap<int, int> m_Members; // process IDs by session
    std::chrono::steady_clock::time_point m_Scanned = k_Never;
};

/// Returns an empty set if /proc cannot be read.
set<int> FindSessionMembers(int session, SessionUsage::Scan scan)
{
    const auto find = [session](ProcessTable& table) {
        constexpr std::chrono::milliseconds k_MaxAge{500};
        return table.Refresh(k_MaxAge) ? table.MembersOf(session) : set<int>();
    };
    static auto& shared = *new Guarded<ProcessTable>;
    ProcessTable fresh;
    set<int> ids = scan == SessionUsage::Scan::Shared ? shared.With(find) : find(fresh);

    // Processes may have exited or left the session since the scan.
    std::erase_if(ids, [session](int id) { return getsid(id) != session; });
    return ids;
}

/// As PID 1 of a container we inherit orphans and must reap them. Otherwise the call fails
/// harmlessly.
void ReapOrphan(const _AutoHandle& process)
{
    siginfo_t ignored;
    waitid(P_PIDFD, process.Get(), &ignored, WEXITED | WNOHANG);
}

/// Makes one pass over the session and kills its members. Returns true if it found only the zombies
/// that the previous pass left in `zombies`. Sets `last` to a member that is still running, if
/// there is one.
bool KillMembers(int session, vector<int>& zombies, _AutoHandle& last)
{
    const vector<int> previousZombies = std::exchange(zombies, {});
    bool clean = true;
    int killedGroup = 0;
    const bool scanned = VisitProcesses([&](int id, int itsSession) {
        // A process that has just disappeared may have been a member.
        if (itsSession != session && itsSession >= 0)
            return;
        clean &= std::binary_search(previousZombies.begin(), previousZombies.end(), id);

        // Check the session again, because the ID may have been reused in the meantime.
        _AutoHandle process = OpenProcess(id);
        if (!process || getsid(id) != session)
            return;
        KillProcess(process);

        const int group = getpgid(id);
        if (WaitForExit(process, 0)) {
            zombies.push_back(id);
            if (id != session)
                ReapOrphan(process);
            return;
        }
        clean = false;
        last = std::move(process);
        // Signalling a group is atomic, so it also hits processes that are being forked. Groups 0
        // and 1 would mean our own group and all processes.
        if (group > 1 && group != std::exchange(killedGroup, group))
            kill(-group, SIGKILL);
    });
    return scanned && clean;
}

struct SessionMember {
    int id;
    int parent;
    bool isForked; // has not called exec yet
    int64 processorTime; // including the children that it has reaped
    int64 peakMemory;
};

std::optional<SessionMember> ReadMember(int id)
{
    static const int64 ticksPerSecond = sysconf(_SC_CLK_TCK);
    constexpr unsigned int k_ForkedWithoutExec = 0x40;

    // Skip the command name, which is in parentheses and may contain any character.
    const String stat = ReadSystemFile(SFormat("/proc/%d/stat", id).c_str()).RightLast(")");
    SessionMember member{};
    unsigned int flags;
    long long times[4];
    if (std::sscanf(stat.c_str(), " %*c %d %*d %*d %*d %*d %u %*u %*u %*u %*u %lld %lld %lld %lld",
                    &member.parent, &flags, &times[0], &times[1], &times[2], &times[3])
        != 6)
        return std::nullopt;
    member.id = id;
    member.isForked = flags & k_ForkedWithoutExec;
    member.processorTime = (times[0] + times[1] + times[2] + times[3]) * 1000 / ticksPerSecond;

    const String status = ReadSystemFile(SFormat("/proc/%d/status", id).c_str());
    member.peakMemory = FindSystemField(status, "VmHWM:").Int64();
    return member;
}

/// Estimates the memory that a forked process shares with its parent until it calls exec. `members`
/// must be sorted by ID.
int64 MemorySharedWithParent(const SessionMember& member, const vector<SessionMember>& members)
{
    if (!member.isForked)
        return 0;
    const auto parent = std::ranges::lower_bound(members, member.parent, {}, &SessionMember::id);
    const bool found = parent != members.end() && parent->id == member.parent;
    return found ? std::min(member.peakMemory, parent->peakMemory) : 0;
}

}

bool KillSession(int session, float seconds)
{
    _CallEntry here;

    using Clock = std::chrono::steady_clock;
    const auto end = Clock::now() + std::chrono::duration<float>(seconds);

    kill(-session, SIGKILL);
    _AutoHandle last = OpenProcess(session);
    vector<int> zombies{session};

    // If a process forks and exits, the pass sees a new zombie and finds the child later, because
    // its ID is higher. A pass can miss the child only when process IDs wrap around, which does not
    // happen in two consecutive passes.
    for (int cleanPasses = 0; cleanPasses < 2;) {
        if (Clock::now() > end)
            return false;
        // Wait only briefly, so that a process stuck in the kernel does not delay killing the rest.
        WaitForExit(last, 0.1f);
        cleanPasses = KillMembers(session, zombies, last) ? cleanPasses + 1 : 0;
    }
    return true;
}

void SessionUsage::Sample(int session, Scan scan)
{
    const set<int> ids = FindSessionMembers(session, scan);
    if (ids.empty())
        return;

    vector<SessionMember> members;
    for (const int id : ids) {
        if (const std::optional<SessionMember> member = ReadMember(id))
            members.push_back(*member);
    }

    int64 processorTime = 0;
    int64 memory = 0;
    for (const SessionMember& member : members) {
        processorTime += member.processorTime;
        memory += member.peakMemory - MemorySharedWithParent(member, members);
    }
    m_PeakMemory = std::max(m_PeakMemory, memory);

    // A reaped process's CPU time moves to its parent. If that happened while we were reading, the
    // sum may omit it or count it twice, so discard the sample.
    if (std::all_of(ids.begin(), ids.end(), [&](int id) { return getsid(id) == session; }))
        AddProcessorTime(processorTime);
}

void SessionUsage::Finish(const rusage& leader)
{
    const auto milliseconds = [](const timeval& time) {
        return static_cast<int64>(time.tv_sec) * 1000 + time.tv_usec / 1000;
    };
    AddProcessorTime(milliseconds(leader.ru_utime) + milliseconds(leader.ru_stime));

    // Until exec the child shares our memory, and ru_maxrss includes that. The figure is only
    // meaningful if it exceeds our own.
    rusage self;
    if (getrusage(RUSAGE_SELF, &self) == 0 && leader.ru_maxrss > self.ru_maxrss)
        m_PeakMemory = std::max<int64>(m_PeakMemory, leader.ru_maxrss);
}

void SessionUsage::AddProcessorTime(int64 total)
{
    // The total decreases when a process exits and is not reaped within the session.
    m_ProcessorTime += std::max<int64>(total - m_LastTotal, 0);
    m_LastTotal = total;
}

}
