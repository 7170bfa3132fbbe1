// Ten threads log, emit signals, use a queue and run tasks until "-After" seconds have passed or
// the program is stopped. With "-Throw", one of them then throws an unhandled exception.

#include <zelk/application.h>
#include <zelk/console.h>
#include <zelk/executable.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/platform.h>
#include <zelk/queue.h>
#include <zelk/semaphore.h>
#include <zelk/thread.h>
#include <zelk/threadpool.h>

#include <array>

using namespace zelk;

namespace {

constexpr int k_Threads = 10;
constexpr int k_Tasks = 20;

std::atomic<bool> s_Ending = false;
std::atomic<bool> s_Throw = false;

TPodQueue<String> s_Queue("Shared");
Signal1<int> s_Signal;
const std::array<UID, 3> s_Keys{UID(true), UID(true), UID(true)};
std::atomic<int> s_Accepted = 0;
std::atomic<int> s_Done = 0;

class Busy final : public Thread, public HasSlots<ThreadPolicy::LocalThreaded> {
public:
    explicit Busy(int index) : Thread(SFormat("Busy %d", index)), m_Index(index) {}

    int Lines() const { return m_Lines; }

private:
    bool Execute() override
    {
        LogInfo(SFormat("thread %d line %d", m_Index, m_Line++));
        if (!s_Ending)
            m_Lines = m_Line;

        s_Signal.Connect(this, &Busy::OnSignal);
        s_Signal.Emit(m_Line);
        s_Signal.Disconnect(this);

        s_Queue.Add(Thread::CurrentThreadName());
        String item;
        std::ignore = s_Queue.Get(item, 0);

        for (int i = 0; i < k_Tasks; ++i)
            QueueTask(s_Keys[i % s_Keys.size()]);
        for (int i = 0; i < k_Tasks; ++i)
            std::ignore = m_TaskDone.Wait(1);

        if (s_Throw && m_Index == 0)
            throw 1;
        return true;
    }

    void QueueTask(const UID& key)
    {
        ThreadPool::Enqueue(
            [done = m_TaskDone]() mutable {
                ++s_Done;
                done.Post();
            },
            "Task", key);
        if (!s_Ending)
            ++s_Accepted;
        ThreadPool::ThrottleQueue([] { LogDebug("saved"); }, "Save", key);
    }

    void OnSignal(int) { ++m_Signals; }

    const int m_Index;
    int m_Line = 0;
    int m_Signals = 0;
    std::atomic<int> m_Lines = 0;
    Semaphore m_TaskDone;
};

class BusyProgram final : public Application, public HasSlots<ThreadPolicy::LocalThreaded> {
    bool Startup(CommandLine& commandLine) override
    {
        if (!Application::Startup(commandLine))
            return false;
        ThreadPool::Initialize();
        Stopped.Connect(this, &BusyProgram::OnStopped);
        for (int i = 0; i < k_Threads; ++i)
            m_Threads.emplace_back(new Busy(i))->Start();
        stdOut.PutLine("running");
        return true;
    }

    bool Execute() override
    {
        Platform::Sleep(0.001F);
        const float after = GetCommandLine().GetArgument("After", 0).Float32();
        if (Time::CurrentTime() - StartTime() < Time(after))
            return true;
        s_Throw = GetCommandLine().HasSwitch("Throw");
        return s_Throw;
    }

    void Cleanup() override
    {
        s_Ending = true;
        for (int i = 0; i < k_Threads; ++i)
            LogInfo(SFormat("thread %d logged %d", i, m_Threads[i]->Lines()));
        m_Accepted = s_Accepted;
        Application::Cleanup();
    }

    void OnStopped()
    {
        if (s_Done < m_Accepted)
            fprintf(stderr, "%d tasks were lost\n", m_Accepted - s_Done);
    }

    int m_Accepted = 0;
    vector<Busy*> m_Threads; // never freed: they may run until the process exits
};

BusyProgram s_Program;
Executable s_Executable(&s_Program);

}
