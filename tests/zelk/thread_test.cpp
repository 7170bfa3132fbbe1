#include <sys/wait.h>
#include <unistd.h>
#include <zelk/queuethread.h>
#include <zelk/thread.h>

#include <functional>
#include <numeric>

#include "support/application.h"
#include "support/threads.h"

namespace {

using namespace zelk;
using test::Elsewhere;

/// Records each lifecycle event as one word. Tests supply its behaviour.
class TestThread : public Thread, public HasSlots<ThreadPolicy::LocalThreaded> {
public:
    explicit TestThread(const String& name = "Test") : Thread(name)
    {
        StartingSignal.Connect(this, &TestThread::OnStarting);
        StartedSignal.Connect(this, &TestThread::OnStarted);
        ExceptionSignal.Connect(this, &TestThread::OnExceptionSignal);
        StoppingSignal.Connect(this, &TestThread::OnStopping);
        StoppedSignal.Connect(this, &TestThread::OnStopped);
        LibStatic::g_ZelkStarted = true;
    }
    ~TestThread() override
    {
        Thread::Signal(0);
        WaitFor();
        DisconnectAll();
    }

    std::function<bool()> startup = [] { return true; };
    std::function<bool()> execute = [] { return false; };
    std::function<void()> cleanup = [] {};
    bool goesOn = false;
    std::string story;

protected:
    bool Startup() override
    {
        story += "startup ";
        return startup();
    }
    bool Execute() override
    {
        story += "execute ";
        return execute();
    }
    void Cleanup() override
    {
        story += "cleanup ";
        cleanup();
    }
    bool OnException(const Exception* e) override
    {
        story += e ? "\"" + e->Message() + "\" " : "unknown ";
        return goesOn;
    }

private:
    void OnStarting(Thread*) { story += "starting "; }
    void OnStarted(Thread*) { story += "started "; }
    void OnExceptionSignal(Thread*) { story += "exception "; }
    void OnStopping(Thread*) { story += "stopping "; }
    void OnStopped(Thread* thread) { story += thread ? "?" : "stopped"; }
};

TEST(Thread, RunsLifecycleStepsInOrder)
{
    const auto fail = [] { return throw std::runtime_error("no"), true; };
    const auto failUnknown = [] { return throw 1, true; };
    const auto no = [] { return false; };
    struct {
        const char* what;
        std::function<void(TestThread&)> prepare;
        const char* story;
        bool startsUp = true;
        const char* log = "";
    } const cases[] = {
        {"plain", [](auto&) {}, "starting startup started execute stopping cleanup stopped"},
        {"no startup", [&](auto& t) { t.startup = no; },
         "starting startup started stopping cleanup stopped"},
        {"startup throws", [&](auto& t) { t.startup = fail; },
         "starting startup stopping cleanup stopped", false,
         "terminating abnormally because of exception in Startup"},
        {"execute throws", [&](auto& t) { t.execute = fail; },
         "starting startup started execute exception \"no\" stopping cleanup stopped", true,
         "terminating abnormally because of exception while Running"},
        {"execute throws something else", [&](auto& t) { t.execute = failUnknown; },
         "starting startup started execute exception unknown stopping cleanup stopped"},
        {"survives an exception",
         [&](auto& t) {
             t.goesOn = true;
             t.execute = [&, fail] { return t.execute = no, fail(); };
         },
         "starting startup started execute exception \"no\" execute stopping cleanup stopped"},
        {"the library hasn't started",
         [&](auto& t) {
             LibStatic::g_ZelkStarted = false;
             t.execute = fail;
         },
         "starting startup started execute stopping cleanup stopped"},
        {"cleanup throws", [&](auto& t) { t.cleanup = fail; },
         "starting startup started execute stopping cleanup ", true,
         "Caught exception in Thread Cleanup"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        TestThread thread;
        each.prepare(thread);
        EXPECT_TRUE(thread.Start());
        thread.WaitFor();
        EXPECT_EQ(thread.story, each.story);
        EXPECT_EQ(thread.WaitForStartup(0.01f), each.startsUp);
        EXPECT_FALSE(thread.IsRunning());
        EXPECT_NE(test::Logged().find(each.log), std::string::npos);
    }
}

TEST(Thread, StartsOnceAndStopsOnRequest)
{
    TestThread thread;
    EXPECT_FALSE(thread.IsRunning());
    EXPECT_EQ(thread.ThreadID(), 0U);
    thread.WaitFor();

    thread.execute = [&] { return thread.IsRunning(); };
    EXPECT_TRUE(thread.Start());
    EXPECT_FALSE(thread.Start());
    EXPECT_TRUE(thread.WaitForStartup());
    EXPECT_TRUE(thread.IsRunning());
    EXPECT_EQ(thread.Signal(0), 1);
    thread.WaitFor();
    EXPECT_FALSE(thread.IsRunning());
}

TEST(Thread, RestartWaitsForThePreviousRun)
{
    Trigger began;
    Trigger mayEnd;
    std::atomic<int> inside = 0;
    std::atomic<int> runs = 0;
    TestThread thread;
    thread.execute = [&] {
        EXPECT_EQ(++inside, 1);
        ++runs;
        began.Signal();
        mayEnd.Wait();
        EXPECT_FALSE(thread.IsRunning()) << "A pending restart must not keep the stopped run going";
        --inside;
        return true;
    };

    thread.Start();
    began.Wait();
    thread.Signal(0);
    EXPECT_TRUE(thread.Start());
    EXPECT_TRUE(thread.IsRunning());
    EXPECT_FALSE(thread.Start());
    EXPECT_FALSE(began.Wait(0));

    mayEnd.Signal();
    began.Wait();
    thread.Signal(0);
    mayEnd.Signal();
    thread.WaitFor();
    EXPECT_EQ(runs, 2);
}

TEST(Thread, CanRestartFromCleanup)
{
    int runs = 0;
    TestThread thread;
    thread.cleanup = [&] {
        if (++runs < 3) {
            EXPECT_TRUE(thread.Start());
        }
    };
    thread.Start();
    for (int run = 0; run < 3; ++run)
        thread.WaitFor();
    EXPECT_EQ(runs, 3);
}

TEST(Thread, WaitingForItselfThrows)
{
    int error = 0;
    TestThread thread;
    thread.execute = [&] {
        try {
            thread.WaitFor();
        } catch (const Exception& e) {
            error = e.Error();
        }
        return false;
    };
    thread.Start();
    thread.WaitFor();
    EXPECT_EQ(error, Err::WaitForSelf);
}

TEST(Thread, DeleteAtEndDeletesTheObject)
{
    struct Short final : Thread {
        explicit Short(Trigger& gone) : Thread("Short"), gone(gone) { DeleteAtEnd(); }
        ~Short() override { gone.Signal(); }
        bool Execute() override { return false; }
        void Cleanup() override
        {
            if (++runs < 2)
                Start();
        }

        Trigger& gone;
        int runs = 0;
    };

    Trigger gone;
    (new Short(gone))->Start();
    EXPECT_TRUE(gone.Wait(10));
}

TEST(Thread, IsRegisteredWithItsNameAndID)
{
    EXPECT_EQ(Thread::CurrentThreadName(), "Main Thread");
    EXPECT_EQ(Thread::CurrentThreadID(), static_cast<unsigned long>(gettid()));

    TestThread thread("A thread with a long name");
    Trigger began;
    Trigger mayEnd;
    thread.execute = [&] {
        EXPECT_EQ(Thread::CurrentThread(), &thread);
        EXPECT_EQ(Thread::CurrentThreadName(), thread.Name());
        EXPECT_TRUE(thread.IsCurrentThread());
        EXPECT_TRUE(Thread::IsCurrentThread(thread.ThreadID()));
        began.Signal();
        mayEnd.Wait();
        return false;
    };
    thread.Start();
    const unsigned long id = thread.ThreadID();
    began.Wait();
    EXPECT_EQ(Thread::GetThread(id), &thread);
    EXPECT_EQ(Thread::GetThreadName(id), thread.Name());
    EXPECT_FALSE(thread.IsCurrentThread());

    mayEnd.Signal();
    thread.WaitFor();
    EXPECT_EQ(Thread::GetThread(id), nullptr);
    EXPECT_EQ(Thread::GetThreadName(id), "");
    EXPECT_FALSE(Thread::IsCurrentThread(nullptr));
}

TEST(Thread, AnExternalThreadIsRegisteredUntilItExits)
{
    struct Ear : HasSlots<ThreadPolicy::LocalThreaded> {
        void Hear(Thread* thread) { ended = thread; }
        Thread* ended = nullptr;
    } ear;

    Thread* thread = nullptr;
    unsigned long id = 0;
    std::thread([&] {
        thread = Thread::CurrentThread();
        id = thread->ThreadID();
        EXPECT_EQ(id, Thread::CurrentThreadID());
        EXPECT_EQ(thread->Name(), "System Thread");
        EXPECT_TRUE(thread->IsRunning());
        EXPECT_EQ(Elsewhere([&] { return Thread::GetThread(id); }), thread);
        thread->StoppingSignal.Connect(&ear, &Ear::Hear);
    }).join();
    EXPECT_EQ(ear.ended, thread);
    EXPECT_EQ(Thread::GetThread(id), nullptr);
}

TEST(Thread, HasANewIDAfterFork)
{
    Thread::CurrentThreadID();
    const pid_t child = fork();
    if (child == 0)
        _exit(Thread::CurrentThreadID() == static_cast<unsigned long>(getpid()) ? 0 : 1);
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
}

TEST(QueueThread, RunsItemsInOrderDuringConcurrentPushes)
{
    LibStatic::g_ZelkStarted = true;
    TQueueThread<std::function<void()>> thread("Queue");
    Trigger called;
    vector<int> order;
    int pushed = 0;
    std::atomic<bool> stop = false;
    std::jthread pusher([&] {
        for (; !stop; ++pushed) {
            thread.Push([&, number = pushed] {
                order.push_back(number);
                called.Signal();
                if (number % 2 == 0)
                    throw std::runtime_error("no");
            });
        }
    });
    EXPECT_TRUE(called.Wait(10));
    EXPECT_TRUE(called.Wait(10));
    thread.Signal(0);
    thread.WaitFor();
    stop = true;
    pusher.join();
    thread.Flush();

    vector<int> expected(pushed);
    std::iota(expected.begin(), expected.end(), 0);
    EXPECT_EQ(order, expected);
}

}
