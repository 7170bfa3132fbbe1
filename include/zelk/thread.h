#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>

#include <zelk/exception.h>
#include <zelk/libstatic.h>
#include <zelk/signal.h>
#include <zelk/timeout.h>

namespace zelk {

struct ThreadRun;

/// A named thread that calls Execute in a loop until it is asked to stop. It can be restarted.
///
/// The object must stay alive until the thread has ended. The exceptions are that Cleanup may cause
/// the owner to destroy it, and that DeleteAtEnd makes it delete itself.
///
/// Thread-safe.
class Thread : public LibStatic {
public:
    using ThreadSignal = Signal1<Thread*, ThreadPolicy::LocalThreaded>;

    // Emitted on the thread itself, in this order.
    ThreadSignal StartingSignal; // before Startup
    ThreadSignal StartedSignal; // after Startup
    ThreadSignal ExecuteSignal; // before each call of Execute
    ThreadSignal ExceptionSignal; // Execute threw
    ThreadSignal StoppingSignal; // before Cleanup; release per-thread state here
    ThreadSignal StoppedSignal; // after Cleanup; passes null, as the object may be deleted

    // Emitted on the calling thread.
    ThreadSignal WaitForSignal;
    ThreadSignal RunLevelSignal;

    explicit Thread(const String& name);
    ~Thread() override;

    /// Returns false if the thread is already running. Does not block: if the previous run is still
    /// stopping, the new one starts after it.
    bool Start();
    /// Sets the run level and returns the previous one. Level 0 asks the thread to stop when
    /// Execute returns.
    int Signal(int level);
    /// Returns true if the run level is positive. On the thread itself, this refers to the caller's
    /// run even if a restart is pending.
    bool IsRunning() const;

    /// Blocks until the current run, if any, has ended. Does not ask it to stop. Throws an
    /// Exception if called on the thread itself.
    void WaitFor();
    /// Blocks until Startup has returned. Returns false on timeout. A timeout of zero or of more
    /// than 15 seconds is treated as 15 seconds.
    bool WaitForStartup(Timeout timeout = Timeout::Infinite());

    const String& Name() const { return LibStaticName(); }
    /// Returns the kernel's thread ID, or 0 before the first Start. The kernel reuses IDs.
    unsigned long ThreadID() const;

    bool IsCurrentThread() const { return IsCurrentThread(this); }
    static bool IsCurrentThread(const Thread* thread);
    static bool IsCurrentThread(unsigned long id) { return id == CurrentThreadID(); }
    static unsigned long CurrentThreadID();
    /// Never null: a thread that Zelk did not start gets a placeholder object for its lifetime.
    static Thread* CurrentThread();
    static const String& CurrentThreadName();
    /// Returns null for an unknown ID. The caller must ensure that the object stays alive.
    static Thread* GetThread(unsigned long id);
    /// Returns an empty string for an unknown ID.
    static String GetThreadName(unsigned long id);

    /// Sets whether all logs are dumped when an exception ends the thread. The default is true.
    void DumpOnFailure(bool dump) { m_DumpOnFailure = dump; }

protected:
    /// See LibStatic.
    Thread(const String& name, bool listed) : LibStatic(name, listed) {}

    /// Makes the object delete itself when its run ends. It must have been created with `new`.
    void DeleteAtEnd() { *m_DeleteAtEnd = true; }

    /// Asks the thread to stop, without waiting for it.
    void OnLibCleanup() override;

    /// Called once before Execute. Return false to end the thread.
    virtual bool Startup();
    /// Called repeatedly. Return false to end the thread.
    virtual bool Execute() = 0;
    /// Called once at the end of the run, even if Startup failed.
    virtual void Cleanup();
    /// Called when Execute throws; `e` is null unless it threw a std::exception. Return true to
    /// keep the thread running.
    virtual bool OnException(const Exception* e);

private:
    friend struct ThreadRun;

    /// Returns the caller's run on the thread itself and the latest run elsewhere; null before the
    /// first Start.
    std::shared_ptr<ThreadRun> CurrentRun() const;

    std::atomic<bool> m_DumpOnFailure = true;
    // Shared with the run, because the object may be destroyed during Cleanup.
    const std::shared_ptr<std::atomic<bool>> m_DeleteAtEnd =
        std::make_shared<std::atomic<bool>>(false);

    mutable std::mutex m_RunLock;
    std::shared_ptr<ThreadRun> m_Run;
    std::condition_variable m_StartedUp;
};

}
