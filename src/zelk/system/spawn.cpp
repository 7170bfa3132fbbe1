#include "system/spawn.h"

#include <fcntl.h>
#include <sched.h>
#include <signal.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <memory>
#include <system_error>

#include "system/autogroup.h"
#include "system/startlimits.h"

// Functions that run in the child before exec share the parent's address space, including the
// sanitizers' state. They are therefore not instrumented and make raw system calls only.
#define ZELK_IN_CHILD                                                                              \
    [[gnu::no_sanitize("address"), gnu::no_sanitize("thread"), gnu::no_sanitize("undefined")]]

/// An alias of glibc's `clone` that the sanitizers do not intercept.
extern "C" int __clone(int (*function)(void*), void* stackEnd, int flags, void* data, ...) noexcept;

namespace zelk {
namespace {

struct SpawnCall {
    const SpawnPlan& plan;
    const rlimit& openFiles;
    int lifeline[2] = {-1, -1};
    int error = 0;
};

/// The kernel's layout of `struct sigaction`. All zeros select the default action.
struct KernelSignalAction {
    void* handler;
    unsigned long flags;
    void* restorer;
    unsigned long mask;
};

/// With PauseBriefly, one second in total.
constexpr int k_MaxExecAttempts = 50;

constexpr unsigned long k_SignalMaskSize = sizeof(KernelSignalAction::mask);

ZELK_IN_CHILD void ResetSignals()
{
    const KernelSignalAction defaultAction{};
    KernelSignalAction ignore{};
    ignore.handler = reinterpret_cast<void*>(SIG_IGN);
    for (int number = 1; number < _NSIG; ++number) {
        // Ignoring a signal discards it if it is pending, such as a Ctrl+C that was sent to the
        // parent's group before setsid.
        syscall(SYS_rt_sigaction, number, &ignore, nullptr, k_SignalMaskSize);
        syscall(SYS_rt_sigaction, number, &defaultAction, nullptr, k_SignalMaskSize);
    }
}

/// The child does this itself, so that it is covered even if the parent dies during the start.
ZELK_IN_CHILD bool AttachLifeline(const SpawnCall& call)
{
    const long group = -syscall(SYS_getpid);
    for (const int end : call.lifeline) {
        if (end >= 0 && syscall(SYS_fcntl, end, F_SETOWN, group) != 0)
            return false;
    }
    return true;
}

ZELK_IN_CHILD bool ConnectStreams(const int (&streams)[3])
{
    // Move the sources above 2 first, because one of them may be the target of another.
    int moved[3];
    for (int i = 0; i < 3; ++i) {
        const int stream = streams[i] >= 0
            ? streams[i]
            : syscall(SYS_openat, AT_FDCWD, "/dev/null", O_RDWR | O_CLOEXEC);
        moved[i] = syscall(SYS_fcntl, stream, F_DUPFD_CLOEXEC, 3);
        if (stream < 0 || moved[i] < 0)
            return false;
    }
    for (int i = 0; i < 3; ++i) {
        if (syscall(SYS_dup3, moved[i], i, 0) < 0)
            return false;
    }
    // Close everything else. Some libraries do not set close-on-exec, and a leaked pipe would keep
    // another child from seeing end of file.
    syscall(SYS_close_range, 3, ~0U, 0);
    return true;
}

ZELK_IN_CHILD void PauseBriefly()
{
    const timespec pause{0, 20'000'000};
    syscall(SYS_nanosleep, &pause, nullptr);
}

ZELK_IN_CHILD void SetPriority(const SpawnPlan& plan)
{
    if (plan.niceness != 0)
        syscall(SYS_setpriority, PRIO_PROCESS, 0, plan.niceness);
    if (plan.idle) {
        const int priority = 0;
        syscall(SYS_sched_setscheduler, 0, SCHED_IDLE, &priority);
    }
    if (plan.allProcessors) {
        unsigned long all[128];
        for (unsigned long& word : all)
            word = ~0UL;
        syscall(SYS_sched_setaffinity, 0, sizeof all, all);
    }
}

ZELK_IN_CHILD bool SetLimits(const SpawnCall& call)
{
    syscall(SYS_prlimit64, 0, RLIMIT_NOFILE, &call.openFiles, nullptr);
    return syscall(SYS_prlimit64, 0, RLIMIT_DATA, call.plan.memory, nullptr) == 0;
}

/// Returns only on failure.
ZELK_IN_CHILD void ExecuteProgram(const SpawnPlan& plan)
{
    const unsigned long nothingBlocked = 0;
    syscall(SYS_rt_sigprocmask, SIG_SETMASK, &nothingBlocked, nullptr, k_SignalMaskSize);
    for (int i = 0; i < k_MaxExecAttempts; ++i) {
        syscall(SYS_execve, plan.program, plan.arguments, plan.environment);
        // A recently written executable may still be open in another child that has not called exec
        // yet.
        if (errno != ETXTBSY)
            return;
        PauseBriefly();
    }
}

/// The entry point of the child. Returns only on failure.
ZELK_IN_CHILD int RunChild(void* data)
{
    SpawnCall& call = *static_cast<SpawnCall*>(data);
    const SpawnPlan& plan = call.plan;

    syscall(SYS_setsid);
    ResetSignals();
    if (AttachLifeline(call) && ConnectStreams(plan.streams) && SetLimits(call)
        && (!plan.folder || syscall(SYS_chdir, plan.folder) == 0)) {
        SetPriority(plan);
        ExecuteProgram(plan);
    }
    call.error = errno;
    return 127;
}

/// If we inherited SIGCHLD as ignored, the kernel would discard the exit status of our children.
void StopIgnoringChildren()
{
    struct sigaction action;
    if (sigaction(SIGCHLD, nullptr, &action) == 0 && action.sa_handler == SIG_IGN)
        signal(SIGCHLD, SIG_DFL);
}

/// Blocks all signals on the calling thread for the lifetime of the object.
class ScopedSignalBlock {
public:
    ScopedSignalBlock()
    {
        const unsigned long all = ~0UL;
        syscall(SYS_rt_sigprocmask, SIG_SETMASK, &all, &m_Before, k_SignalMaskSize);
    }
    ~ScopedSignalBlock()
    {
        syscall(SYS_rt_sigprocmask, SIG_SETMASK, &m_Before, nullptr, k_SignalMaskSize);
    }
    ScopedSignalBlock(const ScopedSignalBlock&) = delete;
    ScopedSignalBlock& operator=(const ScopedSignalBlock&) = delete;

private:
    unsigned long m_Before = 0;
};

}

SpawnedProcess Spawn(const SpawnPlan& plan)
{
    StopIgnoringChildren();

    constexpr size_t k_StackSize = 64 * 1024;
    const auto stack = std::make_unique_for_overwrite<char[]>(k_StackSize);
    SpawnCall call{plan, OpenFilesAtStart()};
    auto lifeline = plan.killWithParent ? std::make_unique<Lifeline>() : nullptr;
    for (int end = 0; lifeline && end < 2; ++end)
        call.lifeline[end] = lifeline->Descriptor(end);

    // The child shares our memory, and this thread is suspended until the child calls exec. Our
    // signal handlers must not run in the child.
    int id, handle;
    {
        const ScopedSignalBlock blockSignals;
        id = __clone(RunChild, stack.get() + k_StackSize,
                     CLONE_VM | CLONE_VFORK | CLONE_PIDFD | SIGCHLD, &call, &handle);
    }
    if (id < 0)
        throw std::system_error(errno, std::generic_category(), "clone");

    SpawnedProcess process{id, _AutoHandle(handle), std::move(lifeline)};
    if (call.error != 0) {
        siginfo_t ignored;
        static_cast<void>(TEMP_FAILURE_RETRY(waitid(P_PIDFD, handle, &ignored, WEXITED)));
        throw std::system_error(call.error, std::generic_category(), plan.program);
    }
    if (plan.niceness != 0)
        SetAutogroupNiceness(id, plan.niceness);
    return process;
}

}
