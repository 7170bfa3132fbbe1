#include "system/session.h"

#include <dirent.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <memory>
#include <optional>
#include <utility>

#include <zelk/calltrace.h>
#include <zelk/format.h>

#include "system/processhandle.h"
#include "system/systemfile.h"

namespace zelk {
namespace {

struct CloseFolder {
    void operator()(DIR* folder) const { closedir(folder); }
};

vector<int> FindMembers(int session)
{
    vector<int> members;
    const std::unique_ptr<DIR, CloseFolder> processes(opendir("/proc"));
    while (const dirent* entry = processes ? readdir(processes.get()) : nullptr) {
        const int id = std::atoi(entry->d_name);
        if (id != 0 && getsid(id) == session)
            members.push_back(id);
    }
    return members;
}

/// Ends the session's processes that run at this moment. False when there is none, else `last` is
/// one of them.
bool KillMembers(int session, _AutoHandle& last)
{
    bool any = false;
    for (const int id : FindMembers(session)) {
        _AutoHandle process = OpenProcess(id);
        // Asked again: by now the ID may have become another process's.
        if (getsid(id) != session || WaitForEnd(process, 0))
            continue;
        any = true;
        KillProcess(process);
        last = std::move(process);
    }
    return any;
}

}

bool KillSession(int session, float seconds)
{
    _CallEntry here;

    using Clock = std::chrono::steady_clock;
    const auto end = Clock::now() + std::chrono::duration<float>(seconds);

    // New ones may appear while the old ones are told, so it is repeated until there are none.
    while (Clock::now() < end) {
        // The leader's own group, in one step: whoever forks meanwhile is hit as well.
        kill(-session, SIGKILL);

        _AutoHandle last;
        if (!KillMembers(session, last))
            return true;
        // Not for long: one that hangs in the system must not keep the others from being found.
        WaitForEnd(last, 0.1f);
    }
    return false;
}

std::optional<SessionUsage::Member> SessionUsage::Read(int id)
{
    static const int64 ticksPerSecond = sysconf(_SC_CLK_TCK);

    // The program's name comes first, in brackets, and may hold anything.
    const String stat = ReadSystemFile(SFormat("/proc/%d/stat", id).c_str()).RightLast(")");
    Member member{id, 0, 0, 0};
    long long times[4];
    if (std::sscanf(stat.c_str(), " %*c %d %*d %*d %*d %*d %*u %*u %*u %*u %*u %lld %lld %lld %lld",
                    &member.parent, &times[0], &times[1], &times[2], &times[3])
        != 5)
        return std::nullopt;
    member.processorTime = (times[0] + times[1] + times[2] + times[3]) * 1000 / ticksPerSecond;

    const String status = ReadSystemFile(SFormat("/proc/%d/status", id).c_str());
    member.peakMemory = FindSystemField(status, "VmHWM:").Int64();
    return member;
}

void SessionUsage::Count(int session)
{
    vector<Member> members;
    for (const int id : FindMembers(session)) {
        if (const std::optional<Member> member = Read(id))
            members.push_back(*member);
    }
    const auto isMember = [&](int id) {
        return std::any_of(members.begin(), members.end(),
                           [id](const Member& member) { return member.id == id; });
    };

    for (const Member& orphan : std::exchange(m_Orphans, {})) {
        if (!isMember(orphan.id))
            m_EndedOrphans += orphan.processorTime;
    }

    int64 processorTime = m_EndedOrphans;
    int64 memory = 0;
    for (const Member& member : members) {
        processorTime += member.processorTime;
        memory += member.peakMemory;
        if (member.id != session && !isMember(member.parent))
            m_Orphans.push_back(member);
    }
    m_ProcessorTime = std::max(m_ProcessorTime, processorTime);
    m_PeakMemory = std::max(m_PeakMemory, memory);
}

void SessionUsage::Finish(const rusage& leader)
{
    const auto milliseconds = [](const timeval& time) {
        return static_cast<int64>(time.tv_sec) * 1000 + time.tv_usec / 1000;
    };
    int64 processorTime =
        m_EndedOrphans + milliseconds(leader.ru_utime) + milliseconds(leader.ru_stime);
    for (const Member& orphan : m_Orphans)
        processorTime += orphan.processorTime;
    m_ProcessorTime = std::max(m_ProcessorTime, processorTime);

    // A child begins in its parent's memory, and the system counts that as the child's.
    rusage self;
    if (getrusage(RUSAGE_SELF, &self) == 0 && leader.ru_maxrss > self.ru_maxrss)
        m_PeakMemory = std::max<int64>(m_PeakMemory, leader.ru_maxrss);
}

}
