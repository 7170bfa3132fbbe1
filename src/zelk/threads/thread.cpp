#include <zelk/thread.h>

#include <cerrno>
#include <system_error>
#include <thread>

#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "threads/threadrun.h"

namespace zelk {

// Once the program is running, shutdown can begin while another thread constructs a Thread. Start
// registers the object instead, so that OnLibCleanup is never called on a partly constructed one.
Thread::Thread(const String& name) : Thread(name, !IsLibStarted()) {}

Thread::~Thread()
{
    if (m_Run)
        m_Run->object = nullptr;
}

std::shared_ptr<ThreadRun> Thread::CurrentRun() const
{
    if (IsCurrentThread())
        return ThreadRun::t_Current->shared_from_this();

    std::lock_guard guard(m_RunLock);
    return m_Run;
}

bool Thread::Start()
{
    _CallEntry here;

    List();
    const auto run = std::make_shared<ThreadRun>(Name(), this);
    int level = 0;
    try {
        std::lock_guard guard(m_RunLock);
        level = m_Run ? m_Run->level.load() : 0;
        if (level <= 0) {
            run->previous = m_Run;
            std::thread(&ThreadRun::Main, run).detach();
            m_Run = run;
        }
    } catch (const std::system_error& e) {
        Exception::Throw("Thread", "Start", Err::NotCreated,
                         SFormat("<%lu> CreateThread failed", CurrentThreadID()), e.code().value());
    }

    // Do not use `this` from here on: the thread may already have ended and deleted it.
    if (level > 0)
        LogDebug(SFormat("Thread %s already at run level: %d", run->name.c_str(), level));
    else
        LogDebug("Thread " + run->name + " has been started up");
    return level <= 0;
}

int Thread::Signal(int level)
{
    // A self-deleting object can be destroyed as soon as the level changes, so read members first.
    const std::shared_ptr<ThreadRun> run = CurrentRun();
    const bool hasReceivers = !RunLevelSignal.Empty();

    const int before = run ? run->level.exchange(level) : 0;
    if (hasReceivers)
        RunLevelSignal.Emit(this);
    return before;
}

bool Thread::IsRunning() const
{
    const std::shared_ptr<ThreadRun> run = CurrentRun();
    return run && run->level > 0;
}

void Thread::WaitFor()
{
    _CallEntry here;

    if (IsCurrentThread())
        Exception::Throw("Thread", "WaitFor", Err::WaitForSelf,
                         SFormat("<%lu> Cannot wait for self", CurrentThreadID()), EDEADLK);

    const std::shared_ptr<ThreadRun> run = CurrentRun();
    if (!run)
        return;
    WaitForSignal.Emit(this);
    run->ended.Wait();
}

bool Thread::WaitForStartup(Timeout timeout)
{
    _CallEntry here;

    constexpr std::chrono::seconds k_Longest(15);
    if (timeout.Duration().count() == 0 || timeout.Duration() > k_Longest)
        timeout = k_Longest;

    std::unique_lock lock(m_RunLock);
    return WaitUntil(m_StartedUp, lock, timeout, [this] { return m_Run && m_Run->startedUp; });
}

unsigned long Thread::ThreadID() const
{
    const std::shared_ptr<ThreadRun> run = CurrentRun();
    if (!run)
        return 0;
    // A new thread stores its ID first, so this wait is short.
    run->threadID.wait(0);
    return run->threadID;
}

void Thread::OnLibCleanup()
{
    if (!IsRunning())
        return;
    GlobalLog(LogLevel::Status, Name() + " being terminated by process cleanup");
    Signal(0);
}

bool Thread::Startup()
{
    return true;
}

void Thread::Cleanup() {}

bool Thread::OnException(const Exception* e)
{
    LogDebug("Thread " + Name() + " stopping because of " + (e ? "" : "UNKNOWN ")
             + "exception caught in default OnException handler");
    return false;
}

}
