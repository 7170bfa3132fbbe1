#include <pthread.h>
#include <unistd.h>

#include "threads/atthreadend.h"
#include "threads/threadrun.h"

namespace zelk {
namespace {

constinit thread_local int t_ThreadID = 0;

int ReadThreadID()
{
    // After fork, the child's copy of this thread has a different ID.
    static const int registered = pthread_atfork(nullptr, nullptr, [] { t_ThreadID = gettid(); });
    static_cast<void>(registered);
    return t_ThreadID = gettid();
}

/// The live threads, by kernel thread ID.
struct ThreadRegistry {
    static ThreadRegistry& Get()
    {
        static auto& registry = *new ThreadRegistry;
        return registry;
    }

    RWLock lock;
    map<int, ThreadRun*> runs;
};

/// The placeholder object for a thread that Zelk did not start.
class SystemThread final : public Thread {
public:
    explicit SystemThread(const String& name) : Thread(name, false) { DeleteAtEnd(); }

private:
    bool Execute() override { return false; }
};

String NextSystemThreadName()
{
    static constinit std::atomic<bool> s_First = true;
    return s_First.exchange(false) ? "Main Thread" : "System Thread";
}

}

constinit thread_local ThreadRun* ThreadRun::t_Current = nullptr;

void ThreadRun::Enter()
{
    m_Self = shared_from_this();
    t_Current = this;
    {
        ThreadRegistry& registry = ThreadRegistry::Get();
        RWLock::WriteHold hold(registry.lock);
        registry.runs[Thread::CurrentThreadID()] = this;
    }
    // Registered first, so that it runs after all other exit callbacks.
    AtThreadEnd(Leave, this);

    threadID = Thread::CurrentThreadID();
    threadID.notify_all();
}

void ThreadRun::Leave(void* data)
{
    const std::shared_ptr<ThreadRun> run = std::move(static_cast<ThreadRun*>(data)->m_Self);
    t_Current = nullptr;
    {
        ThreadRegistry& registry = ThreadRegistry::Get();
        RWLock::WriteHold hold(registry.lock);
        registry.runs.erase(run->threadID);
    }
    run->level = 0;
    run->ended.Signal();
}

void ThreadRun::EnterSystemThread()
{
    const auto run = std::make_shared<ThreadRun>(NextSystemThreadName());
    run->Enter();

    Thread* thread = new SystemThread(run->name);
    thread->m_Run = run;
    run->object = thread;
    AtThreadEnd([](void* ended) { static_cast<ThreadRun*>(ended)->Finish(); }, run.get());
}

unsigned long Thread::CurrentThreadID()
{
    return t_ThreadID ? t_ThreadID : ReadThreadID();
}

const String& Thread::CurrentThreadName()
{
    if (!ThreadRun::t_Current)
        ThreadRun::EnterSystemThread();
    return ThreadRun::t_Current->name;
}

Thread* Thread::CurrentThread()
{
    // The object can be destroyed shortly before its thread exits.
    if (!ThreadRun::t_Current || !ThreadRun::t_Current->object)
        ThreadRun::EnterSystemThread();
    return ThreadRun::t_Current->object;
}

bool Thread::IsCurrentThread(const Thread* thread)
{
    return thread && ThreadRun::t_Current && ThreadRun::t_Current->object == thread;
}

Thread* Thread::GetThread(unsigned long id)
{
    if (IsCurrentThread(id))
        return CurrentThread();

    ThreadRegistry& registry = ThreadRegistry::Get();
    RWLock::ReadHold hold(registry.lock);
    const auto found = registry.runs.find(id);
    return found == registry.runs.end() ? nullptr : found->second->object.load();
}

String Thread::GetThreadName(unsigned long id)
{
    if (IsCurrentThread(id))
        return CurrentThreadName();

    ThreadRegistry& registry = ThreadRegistry::Get();
    RWLock::ReadHold hold(registry.lock);
    const auto found = registry.runs.find(id);
    return found == registry.runs.end() ? String() : found->second->name;
}

}
