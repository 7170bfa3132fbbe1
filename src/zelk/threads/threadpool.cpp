#include <zelk/threadpool.h>

#include <algorithm>

#include <zelk/application.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/platform.h>
#include <zelk/thread.h>

#include "threads/taskqueue.h"

namespace zelk {
namespace {

std::atomic<bool> s_TaskQueueExists = false;

TaskQueue& Tasks()
{
    static auto& tasks = []() -> TaskQueue& {
        s_TaskQueueExists = true;
        return *new TaskQueue;
    }();
    return tasks;
}

class PoolThread final : public Thread {
public:
    explicit PoolThread(unsigned int index) : Thread(SFormat("Pool-%03u", index)) {}

private:
    /// Pool threads keep running during cleanup, until Application::Stopped is emitted.
    void OnLibCleanup() override {}

    bool Execute() override
    {
        Tasks().Work();
        return false;
    }

    bool OnException(const Exception* e) override
    {
        LogWarning("Internal exception in TaskQueue::ThreadProc: \r\n"
                   + (e ? e->DisplayAsString() : "unknown"));
        return true;
    }
};

unsigned int PoolThreadCount()
{
    constexpr unsigned int k_MaxThreads = 1000;
    const unsigned int requested = Platform::GetEnv("PLONIX_MAX_THREAD_POOL").Uint();
    return std::clamp(requested ? requested : Platform::GetCPUCount(), 1U, k_MaxThreads);
}

/// Owns the pool's threads from Initialize until Application::Stopped is emitted.
class PoolThreads final : public HasSlots<ThreadPolicy::LocalThreaded> {
public:
    static PoolThreads& Get()
    {
        static auto& threads = *new PoolThreads;
        return threads;
    }

    void Start()
    {
        if (m_Running.exchange(true))
            return;

        if (Application* application = Application::GetApplication()) {
            application->StatisticsReport.Connect(this, &PoolThreads::Report);
            application->Stopped.Connect(this, &PoolThreads::Stop);
        }
        Tasks().Open();
        try {
            for (unsigned int i = 0, count = PoolThreadCount(); i < count; ++i)
                m_Threads.emplace_back(std::make_unique<PoolThread>(i))->Start();
        } catch (...) {
            Stop();
            throw;
        }
    }

    bool AreRunning() const { return m_Running; }

private:
    void Stop()
    {
        DisconnectAll();
        Tasks().Stop();
        for (const auto& thread : m_Threads)
            thread->WaitFor();
        m_Threads.clear();
        m_Running = false;

        // Run the remaining tasks on this thread.
        Tasks().Flush();
    }

    void Report(FILE* file) { Tasks().Report(file); }

    std::atomic<bool> m_Running = false;
    vector<std::unique_ptr<PoolThread>> m_Threads;
};

}

void ThreadPool::Initialize()
{
    _CallEntry here;

    PoolThreads::Get().Start();
}

bool ThreadPool::IsReady()
{
    return PoolThreads::Get().AreRunning();
}

void ThreadPool::Enqueue(Task task, const String& name, const UID& id)
{
    Tasks().Add(std::move(task), name, id);
}

void ThreadPool::PriorityQueue(Task task, const String& name, const UID& id)
{
    Tasks().Add(std::move(task), name, id, true);
}

bool ThreadPool::ThrottleQueue(Task task, const String& name, const UID& id)
{
    return Tasks().AddThrottled(std::move(task), name, id);
}

void ThreadPool::Flush()
{
    // Creating the queue reads the processor topology, which would slow down every short program.
    if (s_TaskQueueExists)
        Tasks().Flush();
}

}
