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

#include <zelk/log.h>

#include "system/processhandle.h"

namespace zelk {
namespace {

constexpr int k_KilledResult = 6;

/// How long to wait for killed processes. One that is stuck in the kernel, for example on a dead
/// file server, does not react to SIGKILL.
constexpr float k_KillTimeoutSeconds = 5;

/// Returns the exit code, or 128 plus the signal number.
int ToResult(const siginfo_t& end)
{
    return end.si_code == CLD_EXITED ? end.si_status : 128 + end.si_status;
}

/// Expects an exited child, and does not reap it.
bool HasFailed(const _AutoHandle& child)
{
    siginfo_t end;
    return TEMP_FAILURE_RETRY(waitid(P_PIDFD, child.Get(), &end, WEXITED | WNOWAIT)) == 0
        && ToResult(end) != 0;
}

}

/// Reaps the children that this library started, and no others. Thread-safe.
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
    Reaper& reaper = Reaper::Get(); // first, so that its failure leaves no unwatched child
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
    return m_Handle && !m_KillTimedOut && !WaitForExit(m_Handle, 0);
}

void ChildProcess::WaitFor()
{
    // Wake up periodically to sample the usage, which is lost when a process exits, and to see
    // whether Kill has timed out. The interval starts short because many children exit quickly.
    for (float pause = 0.02f; IsRunning(); pause = std::min(pause * 2, 1.0f)) {
        if (WaitForExit(m_Handle, pause))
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
        // This is the last chance to sample the usage. Stop the group first, so that a fork bomb
        // cannot grow during the scan.
        kill(-m_ID, SIGSTOP);
        m_Usage.Sample(m_ID, SessionUsage::Scan::Fresh);
        ended = KillSession(m_ID, k_KillTimeoutSeconds);
    } else if (!KillProcess(m_Handle)) {
        return errno;
    }
    m_KillTimedOut = !ended || !WaitForExit(m_Handle, k_KillTimeoutSeconds);
    m_Result = k_KilledResult;
    ReapIfExited();
    return m_KillTimedOut ? ETIMEDOUT : 0;
}

std::optional<int> ChildProcess::Result()
{
    std::lock_guard hold(m_Lock);
    ReapIfExited();
    return m_Result;
}

SessionUsage ChildProcess::Usage()
{
    std::lock_guard hold(m_Lock);
    ReapIfExited();
    if (m_OwnsSession)
        m_Usage.Sample(m_ID, SessionUsage::Scan::Shared);
    return m_Usage;
}

void ChildProcess::ReapIfExited()
{
    if (!m_OwnsSession || !WaitForExit(m_Handle, 0))
        return;

    // Until the child is reaped, no other session can have its ID.
    if (m_Lifeline && !m_Result && HasFailed(m_Handle))
        KillSession(m_ID, k_KillTimeoutSeconds);

    // The glibc wrapper does not return the resource usage.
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
