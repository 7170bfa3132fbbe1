#include "system/childprocess.h"

#include <signal.h>
#include <sys/epoll.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <system_error>
#include <thread>

#include <zelk/calltrace.h>
#include <zelk/log.h>

#include "system/processhandle.h"

namespace zelk {
namespace {

constexpr int k_KilledResult = 6;

/// A program that hangs in the system, on a dead file server for instance, can't be ended.
constexpr float k_SecondsToKill = 5;

/// An exit code, or 128 and the signal's number.
int ToResult(const siginfo_t& end)
{
    return end.si_code == CLD_EXITED ? end.si_status : 128 + end.si_status;
}

}

/// Waits for the children of this library, and for nobody else's.
class ChildProcess::Reaper {
public:
    static Reaper& Get()
    {
        static Reaper& reaper = *new Reaper;
        return reaper;
    }

    void Watch(const std::shared_ptr<ChildProcess>& child)
    {
        const int handle = child->m_Handle.Get();
        std::lock_guard hold(m_Lock);
        m_Children[handle] = child;
        epoll_event event{EPOLLIN, {.fd = handle}};
        epoll_ctl(m_Events.Get(), EPOLL_CTL_ADD, handle, &event);
    }

private:
    Reaper() : m_Events(epoll_create1(EPOLL_CLOEXEC))
    {
        if (!m_Events)
            throw std::system_error(errno, std::generic_category(), "epoll_create1");
        std::thread([this] { Run(); }).detach();
    }

    void Run()
    {
        for (;;) {
            epoll_event event;
            if (epoll_wait(m_Events.Get(), &event, 1, -1) == 1)
                Take(event.data.fd)->Result();
        }
    }

    std::shared_ptr<ChildProcess> Take(int handle)
    {
        std::lock_guard hold(m_Lock);
        epoll_ctl(m_Events.Get(), EPOLL_CTL_DEL, handle, nullptr);
        return m_Children.extract(handle).mapped();
    }

    const _AutoHandle m_Events;
    std::mutex m_Lock;
    map<int, std::shared_ptr<ChildProcess>> m_Children;
};

std::shared_ptr<ChildProcess> ChildProcess::Start(const SpawnPlan& plan)
{
    Reaper& reaper = Reaper::Get(); // which may fail, too
    const auto child = std::make_shared<ChildProcess>(Spawn(plan));
    reaper.Watch(child);
    return child;
}

ChildProcess::ChildProcess(int id) : m_ID(id), m_Handle(OpenProcess(id)), m_OwnsSession(false) {}

ChildProcess::ChildProcess(SpawnedProcess child)
    : m_ID(child.id),
      m_Handle(std::move(child.handle)),
      m_OwnsSession(true),
      m_Lifeline(std::move(child.lifeline))
{
}

bool ChildProcess::IsRunning() const
{
    return m_Handle && !m_GivenUp && !WaitForEnd(m_Handle, 0);
}

void ChildProcess::WaitFor()
{
    // Now and then it looks at what is used, which nobody could tell later, and whether Kill has
    // given up: often at first, since many a child doesn't run for long.
    for (float pause = 0.02f; IsRunning(); pause = std::min(pause * 2, 1.0f)) {
        if (WaitForEnd(m_Handle, pause))
            LogDebug("IsRunning returning true, but wait for returning immediately");
        else
            Usage();
    }
}

int ChildProcess::Kill()
{
    std::lock_guard hold(m_Lock);
    if (!IsRunning())
        return 0;

    bool ended = true;
    if (m_OwnsSession) {
        // Nobody will be left to tell. What starts others without end is not to grow meanwhile.
        kill(-m_ID, SIGSTOP);
        m_Usage.Count(m_ID, SessionUsage::Scan::Fresh);
        ended = KillSession(m_ID, k_SecondsToKill);
    } else if (!KillProcess(m_Handle)) {
        return errno;
    }
    m_GivenUp = !ended || !WaitForEnd(m_Handle, k_SecondsToKill);
    m_Result = k_KilledResult;
    Collect();
    return m_GivenUp ? ETIMEDOUT : 0;
}

std::optional<int> ChildProcess::Result()
{
    std::lock_guard hold(m_Lock);
    Collect();
    return m_Result;
}

SessionUsage ChildProcess::Usage()
{
    std::lock_guard hold(m_Lock);
    Collect();
    if (m_OwnsSession)
        m_Usage.Count(m_ID, SessionUsage::Scan::Shared);
    return m_Usage;
}

void ChildProcess::Collect()
{
    if (!m_OwnsSession || !WaitForEnd(m_Handle, 0))
        return;

    // The C library's own function doesn't tell the usage.
    siginfo_t end;
    rusage usage;
    if (TEMP_FAILURE_RETRY(syscall(SYS_waitid, P_PIDFD, m_Handle.Get(), &end, WEXITED, &usage))
        == 0) {
        if (!m_Result)
            m_Result = ToResult(end);
        m_Usage.Finish(usage);
    }
    m_OwnsSession = false;
    m_Lifeline.reset();
}

}
