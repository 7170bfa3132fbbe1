#pragma once

#include <zelk/thread.h>
#include <zelk/trigger.h>

namespace zelk {

/// One run of a thread or, for a thread that the library didn't start, its whole life.
///
/// The system's thread finds itself here until its very end, also when the Thread object has gone.
struct ThreadRun : std::enable_shared_from_this<ThreadRun> {
    explicit ThreadRun(const String& name, Thread* object = nullptr) : name(name), object(object) {}

    /// The calling thread's; null until it enters.
    static constinit thread_local ThreadRun* t_Current;
    /// Gives the calling thread, which the library didn't start, a run and an object.
    static void EnterSystemThread();

    /// Makes this the calling thread's run and lists it until that thread ends.
    void Enter();

    /// The routine of the system's thread.
    void Main();

    const String name;
    std::atomic<Thread*> object; // null once it has gone
    std::atomic<int> threadID = 0;
    std::atomic<int> level = 1;
    bool startedUp = false; // guarded by the object's lock
    std::shared_ptr<ThreadRun> previous; // has to end first
    Trigger ended{false};

private:
    static void Leave(void* run);

    bool Startup();
    void ExecuteOnce();
    bool HandleException(const Exception* e);
    void Finish();
    bool IsLatestRun() const;

    void Dump(const Exception* e, const String& context) const;

    std::shared_ptr<ThreadRun> m_Self; // while the system's thread lives
};

}
