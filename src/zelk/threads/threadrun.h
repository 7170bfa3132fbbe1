#pragma once

#include <zelk/thread.h>
#include <zelk/trigger.h>

namespace zelk {

/// The state of one run of a Thread, or of a thread that Zelk did not start. It lives until the OS
/// thread exits, even if the Thread object is destroyed earlier.
///
/// Other threads may use the constant and atomic members and `ended`.
struct ThreadRun : std::enable_shared_from_this<ThreadRun> {
    explicit ThreadRun(const String& name, Thread* object = nullptr) : name(name), object(object) {}
    ~ThreadRun() { *destroyed = true; }

    /// The calling thread's run; null before Enter.
    static constinit thread_local ThreadRun* t_Current;
    /// Creates a run and a placeholder object for a thread that Zelk did not start.
    static void EnterSystemThread();

    /// Makes this the calling thread's run and registers it until the thread exits.
    void Enter();

    /// The entry point of the OS thread.
    void Main();

    const String name;
    std::atomic<Thread*> object; // null after the object is destroyed
    std::atomic<int> threadID = 0;
    std::atomic<int> level = 1;
    bool startedUp = false; // guarded by Thread::m_RunLock
    std::shared_ptr<ThreadRun> previous; // must end before this run starts
    Trigger ended{false};
    /// Unlike weak_ptr::expired, reading true here synchronises with everything the thread did.
    const std::shared_ptr<std::atomic<bool>> destroyed = std::make_shared<std::atomic<bool>>();

private:
    static void Leave(void* run);

    bool Startup();
    void ExecuteOnce();
    bool HandleException(const Exception* e);
    void Finish();
    bool IsLatestRun() const;

    void Dump(const Exception* e, const String& context) const;

    std::shared_ptr<ThreadRun> m_Self; // keeps this alive until the thread exits
};

}
