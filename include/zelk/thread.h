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

struct _ThreadRun;

/// A named thread that calls Execute again and again until it is told to stop.
///
/// The object must outlive its run; only Cleanup may let its owner destroy it earlier. DeleteAtEnd
/// leaves that to the library. It may start again after its run has ended.
class Thread : public LibStatic {
public:
    using ThreadSignal = Signal1<Thread*, ThreadPolicy::LocalThreaded>;

    // Emitted on the thread itself, in this order.
    ThreadSignal StartingSignal; // before Startup
    ThreadSignal StartedSignal; // after Startup
    ThreadSignal ExecuteSignal; // before every turn
    ThreadSignal ExceptionSignal; // an exception left Execute
    ThreadSignal StoppingSignal; // the last turn is done; state kept for the thread goes now
    ThreadSignal StoppedSignal; // after Cleanup, with null: the object may be gone

    // Emitted on the calling thread.
    ThreadSignal WaitForSignal;
    ThreadSignal RunLevelSignal;

    explicit Thread(const String& name);
    ~Thread() override;

    /// False when the thread runs already. Never waits: while an earlier run still finishes, the
    /// new one begins when that has ended.
    bool Start();
    /// Sets the run level and returns the one before. 0 asks the thread to stop after its turn.
    int Signal(int level);
    /// On the thread itself: whether its own run is to go on.
    bool IsRunning() const;

    /// Waits until the present run has ended; doesn't ask it to. Returns at once when there is
    /// none, throws an Exception on the thread itself.
    void WaitFor();
    /// False when Startup hasn't returned after `timeout`; 15 at most, and when not above 0.
    bool WaitForStartup(Timeout timeout = Timeout::Infinite());

    const String& Name() const { return LibStaticName(); }
    /// The system's ID of the thread, 0 before its start. The system uses IDs again.
    unsigned long ThreadID() const;

    bool IsCurrentThread() const { return IsCurrentThread(this); }
    static bool IsCurrentThread(const Thread* thread);
    static bool IsCurrentThread(unsigned long id) { return id == CurrentThreadID(); }
    static unsigned long CurrentThreadID();
    /// Never null: a thread that the library didn't start gets an object for as long as it lives.
    static Thread* CurrentThread();
    static const String& CurrentThreadName();
    /// Null for a thread that nobody has heard of. Valid as long as the thread's owner keeps it.
    static Thread* GetThread(unsigned long id);
    /// The name that GetThread's thread has; empty when there is none.
    static String GetThreadName(unsigned long id);

    /// Whether a thread that an exception ends dumps all logs. True at first.
    void DumpOnFailure(bool dump) { m_DumpOnFailure = dump; }

protected:
    /// See LibStatic.
    Thread(const String& name, bool listed) : LibStatic(name, listed) {}

    /// The library deletes the object, which was made with `new`, when its run has ended.
    void DeleteAtEnd() { *m_DeleteAtEnd = true; }

    /// Asks a running thread to stop; doesn't wait for it.
    void OnLibCleanup() override;

    /// Once, before the first turn; false ends the thread.
    virtual bool Startup();
    /// One turn of the thread's work; false ends the thread.
    virtual bool Execute() = 0;
    /// Once, after the last turn, also when Startup failed.
    virtual void Cleanup();
    /// An exception left Execute (null: one that isn't a std::exception). True goes on.
    virtual bool OnException(const Exception* e);

private:
    friend struct _ThreadRun;

    /// On the thread itself the run that asks, elsewhere the latest; null before the first.
    std::shared_ptr<_ThreadRun> PresentRun() const;

    std::atomic<bool> m_DumpOnFailure = true;
    // Lasts longer than an object that goes with its Cleanup.
    const std::shared_ptr<std::atomic<bool>> m_DeleteAtEnd =
        std::make_shared<std::atomic<bool>>(false);

    mutable std::mutex m_RunLock;
    std::shared_ptr<_ThreadRun> m_Run;
    std::condition_variable m_StartedUp;
};

}
