#include <zelk/platform.h>
#include <zelk/semaphore.h>
#include <zelk/thread.h>
#include <zelk/threadpool.h>

#include <latch>
#include <thread>

#include "support/application.h"
#include "support/print.h"

namespace {

using namespace zelk;

constexpr UID k_X("00000000-0000-0000-0000-000000000001");
constexpr UID k_Y("00000000-0000-0000-0000-000000000002");

class ThreadPoolTest : public testing::Test {
protected:
    static void Start(int threads)
    {
        Platform::SetEnv("PLONIX_MAX_THREAD_POOL", std::to_string(threads));
        ThreadPool::Initialize();
        ThreadPool::Initialize();
        EXPECT_TRUE(ThreadPool::IsReady());
    }
    /// Simulates the end of the program.
    static void Stop() { Application::GetApplication()->Stopped.Emit(); }

    void TearDown() override { Stop(); }

    /// Keeps all threads busy until Release.
    void Hold(int threads = 1)
    {
        m_Release.Reset();
        Semaphore held;
        for (int i = 0; i < threads; ++i) {
            ThreadPool::Enqueue(
                [this, held]() mutable {
                    held.Post();
                    m_Release.Wait();
                },
                "Hold");
        }
        for (int i = 0; i < threads; ++i)
            held.Wait();
    }
    void Release()
    {
        m_Release.Signal();
        ThreadPool::Flush();
    }

    /// Returns a task that records its name.
    ThreadPool::Task Note(char name)
    {
        return [this, name] { m_Notes += name; };
    }

    Trigger m_Release{false};
    std::string m_Notes;
};

TEST_F(ThreadPoolTest, RunsTasksConcurrently)
{
    EXPECT_FALSE(ThreadPool::IsReady());
    Start(4);
    std::mutex lock;
    set<String> names;
    std::latch together(4);
    for (int i = 0; i < 4; ++i) {
        ThreadPool::Enqueue(
            [&] {
                together.arrive_and_wait();
                std::lock_guard guard(lock);
                names.insert(Thread::CurrentThreadName());
            },
            "Together");
    }
    ThreadPool::Flush();
    EXPECT_EQ(names, (set<String>{"Pool-000", "Pool-001", "Pool-002", "Pool-003"}));
}

TEST_F(ThreadPoolTest, RunsTasksInOrderUnlessTheyAreUrgent)
{
    Start(1);
    Hold();
    ThreadPool::Enqueue(Note('a'), "a");
    ThreadPool::Enqueue(Note('b'), "b", k_X);
    ThreadPool::Enqueue(Note('c'), "c");
    ThreadPool::PriorityQueue(Note('1'), "1");
    ThreadPool::PriorityQueue(Note('2'), "2", k_Y);
    ThreadPool::PriorityQueue(Note('3'), "3", k_X);
    Release();
    EXPECT_EQ(m_Notes, "321abc");

    // A task that waits for a running task with the same ID keeps its position in the queue.
    m_Notes.clear();
    ThreadPool::Enqueue(
        [&] {
            ThreadPool::Enqueue(Note('a'), "a", k_X);
            ThreadPool::Enqueue(Note('b'), "b");
            ThreadPool::PriorityQueue(Note('1'), "1", k_X);
        },
        "Parent", k_X);
    ThreadPool::Flush();
    EXPECT_EQ(m_Notes, "1ab");
}

TEST_F(ThreadPoolTest, TasksWithOneIDRunInOrderWithoutOverlap)
{
    constexpr int k_Keys = 10'000;
    constexpr int k_Each = 5;
    struct Key {
        UID id{true};
        std::atomic<bool> running = false;
        int done = 0;
    };
    Start(4);
    std::vector<Key> keys(k_Keys);
    std::atomic<int> mistakes = 0;
    std::latch others((k_Keys - 1) * k_Each);
    for (int turn = 0; turn < k_Each; ++turn) {
        for (Key& key : keys) {
            ThreadPool::Enqueue(
                [&, turn] {
                    mistakes += key.running.exchange(true);
                    if (&key == &keys[0])
                        others.wait(); // a blocked key must not delay the others
                    else
                        others.count_down();
                    mistakes += key.done++ != turn;
                    key.running = false;
                },
                "Keyed", key.id);
        }
    }
    ThreadPool::Flush();
    EXPECT_EQ(mistakes, 0);
    for (const Key& key : keys)
        ASSERT_EQ(key.done, k_Each);
}

TEST_F(ThreadPoolTest, DropsADuplicateThrottledTask)
{
    Start(1);
    Hold();
    EXPECT_TRUE(ThreadPool::ThrottleQueue(
        [&] {
            // A running task is not a duplicate: later changes must be saved again.
            EXPECT_TRUE(ThreadPool::ThrottleQueue(Note('b'), "Save", k_X));
            EXPECT_FALSE(ThreadPool::ThrottleQueue(Note('?'), "Save", k_X));
            m_Notes += 'a';
        },
        "Save", k_X));
    EXPECT_FALSE(ThreadPool::ThrottleQueue(Note('?'), "Save", k_X));
    EXPECT_TRUE(ThreadPool::ThrottleQueue(Note('y'), "Save", k_Y));
    EXPECT_TRUE(ThreadPool::ThrottleQueue(Note('l'), "Load", k_X));
    EXPECT_TRUE(ThreadPool::ThrottleQueue(Note('n'), "Save", UID::Null));
    EXPECT_TRUE(ThreadPool::ThrottleQueue(Note('n'), "Save", UID::Null));
    Release();
    std::sort(m_Notes.begin(), m_Notes.end());
    EXPECT_EQ(m_Notes, "ablnny");
}

TEST_F(ThreadPoolTest, ThrottledTasksDoNotUseAllThreads)
{
    const int most = std::max(1U, Platform::GetCPUCount() * 3 / 4);
    Start(most + 2);
    std::atomic<int> running = 0;
    std::atomic<int> tooMany = 0;
    std::latch others(2);
    for (int i = 0; i < 3 * most; ++i) {
        ThreadPool::ThrottleQueue(
            [&] {
                tooMany += ++running > most;
                others.wait();
                --running;
            },
            "Save", UID(true));
    }
    for (int i = 0; i < 2; ++i)
        ThreadPool::Enqueue([&] { others.arrive_and_wait(); }, "Other");
    ThreadPool::Flush();
    EXPECT_EQ(tooMany, 0);
}

TEST_F(ThreadPoolTest, LogsTaskExceptionsAndContinues)
{
    Start(1);
    ThreadPool::Enqueue([] { Exception::Throw("Test", "", 7, "known"); }, "First", k_X);
    ThreadPool::Enqueue([] { throw 1; }, "Second", k_X);
    ThreadPool::Enqueue({}, "Third", k_X);
    ThreadPool::Enqueue(Note('a'), "Last", k_X);
    ThreadPool::Flush();
    EXPECT_EQ(m_Notes, "a");

    const std::string log = test::Logged();
    const std::string id = k_X.ToString();
    EXPECT_NE(log.find("Task 'First' caused exception. ID: " + id), std::string::npos);
    EXPECT_NE(log.find("Task 'Second' caused unknown exception! ID: " + id), std::string::npos);
    EXPECT_NE(log.find("Task 'Third' caused exception. ID: " + id), std::string::npos);
}

/// Queues a task that queues another one, and so on.
void Descend(std::atomic<int>& count, int depth)
{
    ThreadPool::Enqueue(
        [&count, depth] {
            ++count;
            if (depth > 1)
                Descend(count, depth - 1);
        },
        "Descend");
}

TEST_F(ThreadPoolTest, FlushWaitsForTasksQueuedByTasks)
{
    std::atomic<int> count = 0;
    for (int threads : {0, 1, 3}) {
        SCOPED_TRACE(threads);
        if (threads > 0)
            Start(threads);
        count = 0;
        for (int i = 0; i < 10; ++i)
            Descend(count, 100);
        ThreadPool::Flush();
        EXPECT_EQ(count, 1000);
        Stop();
    }
}

TEST_F(ThreadPoolTest, FlushReturnsWhileOtherThreadsKeepQueueing)
{
    Start(2);
    std::atomic<bool> stop = false;
    std::atomic<int> queued = 0;
    std::jthread other([&] {
        while (!stop) {
            ThreadPool::Enqueue([] {}, "Other");
            ++queued;
        }
    });
    while (queued < 1000)
        std::this_thread::yield();
    ThreadPool::Flush();
    stop = true;
}

TEST_F(ThreadPoolTest, TasksMayFlush)
{
    for (int threads : {1, 2, 8}) {
        SCOPED_TRACE(threads);
        Start(threads);
        std::atomic<int> others = 0;
        std::atomic<int> early = 0;
        const UID sharedID(true);
        const auto flush = [&] {
            std::atomic<int> own = 0;
            for (const UID& id : {UID::Null, UID(true)})
                ThreadPool::Enqueue([&] { ++own; }, "Own", id);
            ThreadPool::Flush();
            early += others < 200 || own < 2;
        };
        Hold(threads);
        for (int i = 0; i < 5; ++i) {
            ThreadPool::Enqueue(flush, "Flush", i % 2 ? k_X : k_Y);
            ThreadPool::ThrottleQueue(flush, "Save", UID(true));
        }
        for (int i = 0; i < 100; ++i) {
            ThreadPool::Enqueue([&] { ++others; }, "Other", i % 2 ? sharedID : UID(true));
            ThreadPool::ThrottleQueue([&] { ++others; }, "Save", UID(true));
        }
        Release();
        EXPECT_EQ(others, 200);
        EXPECT_EQ(early, 0);
        Stop();
    }
}

TEST_F(ThreadPoolTest, FlushInATaskLeavesTheTasksBehindItsIDQueued)
{
    for (int threads : {1, 4}) {
        SCOPED_TRACE(threads);
        Start(threads);
        Hold(threads);
        m_Notes.clear();
        ThreadPool::Enqueue(
            [&] {
                ThreadPool::Enqueue(Note('c'), "c", k_X);
                ThreadPool::Enqueue([&] { ThreadPool::Enqueue(Note('d'), "d", k_X); }, "Other");
                ThreadPool::Flush();
                m_Notes += 'a';
            },
            "a", k_X);
        ThreadPool::Enqueue(Note('b'), "b", k_X);
        Release();
        EXPECT_EQ(m_Notes, "abcd");
        Stop();
    }
}

TEST_F(ThreadPoolTest, FlushingTasksDoNotWaitForEachOthersSuccessors)
{
    Start(2);
    std::latch bothRunning(2);
    std::atomic<int> successors = 0;
    const auto flushWithSuccessor = [&](const UID& id) {
        ThreadPool::Enqueue([&] { ++successors; }, "Successor", id);
        bothRunning.arrive_and_wait();
        ThreadPool::Flush();
    };
    for (const UID& id : {k_X, k_Y})
        ThreadPool::Enqueue([&, id] { flushWithSuccessor(id); }, "Flush", id);
    ThreadPool::Flush();
    EXPECT_EQ(successors, 2);
}

TEST_F(ThreadPoolTest, RunsAllTasksDuringShutdown)
{
    Start(1);
    Hold();
    ThreadPool::Enqueue(Note('a'), "a", k_X);
    ThreadPool::Enqueue([&] { ThreadPool::Enqueue(Note('c'), "c", k_X); }, "b", k_X);
    std::jthread release([&] { m_Release.Signal(); });
    Stop();
    EXPECT_FALSE(ThreadPool::IsReady());
    EXPECT_EQ(m_Notes, "ac");

    ThreadPool::Enqueue(Note('d'), "d");
    EXPECT_EQ(m_Notes, "ac");
    Start(1);
    ThreadPool::Flush();
    EXPECT_EQ(m_Notes, "acd");
}

TEST_F(ThreadPoolTest, ReportsThreadsAndWaitingTasks)
{
    Start(1);
    ThreadPool::Flush();
    String report;
    ThreadPool::Enqueue(
        [&] {
            ThreadPool::Enqueue([] {}, "Later", k_X);
            char* text = nullptr;
            size_t length = 0;
            FILE* file = open_memstream(&text, &length);
            Application::GetApplication()->StatisticsReport.Emit(file);
            fclose(file);
            report = String(text, length);
            free(text);
        },
        "Now", k_X);
    ThreadPool::Flush();

    const String id = k_X.ToString();
    EXPECT_TRUE(report.StartsWith("TaskQueue has 1 tasks in it, with 1 threads\n"
                                  "    Pool-000 WORKING  0 Tasks processed\n"
                                  " ... {"
                                  + id
                                  + "} Later\n"
                                    "IDs blocked:\n"
                                    "\t"
                                  + id
                                  + "\n"
                                    "\n\n"
                                    "TT ::: ThrottledTaskQueue:\n"))
        << report.c_str();
}

}
