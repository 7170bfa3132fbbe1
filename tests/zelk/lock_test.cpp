#include "support/threads.h"

#include <gtest/gtest.h>
#include <zelk/lock.h>
#include <zelk/semaphore.h>
#include <zelk/thread.h>
#include <zelk/trigger.h>

#include <cmath>
#include <utility>

namespace {

using namespace zelk;
using test::Elsewhere;

template <class Lock>
bool CanRead(Lock& lock)
{
    return Elsewhere([&] { return lock.TryGetReadLock() && (lock.Unlock(), true); });
}

template <class Lock>
bool CanWrite(Lock& lock)
{
    return Elsewhere([&] { return lock.TryGetWriteLock() && (lock.Unlock(), true); });
}

TEST(CommonMutex, IsRecursiveAndExcludesOtherThreads)
{
    CommonMutex<> mutex;
    const auto free = [&] {
        return Elsewhere([&] { return mutex.TryEnter() && (mutex.Leave(), true); });
    };

    mutex.Enter();
    EXPECT_TRUE(mutex.TryEnter());
    mutex.Leave();
    EXPECT_FALSE(free());
    mutex.Leave();
    EXPECT_TRUE(free());
}

TEST(ScopedLock, HoldsTheLockUntilReleased)
{
    RWLock lock;
    RWLock::WriteHold outer;
    {
        RWLock::WriteHold inner(lock);
        outer = std::move(inner);
    }
    EXPECT_FALSE(CanRead(lock));

    outer.Unlock();
    EXPECT_TRUE(CanWrite(lock));
    outer.Unlock();

    RWLock* none = nullptr;
    RWLock::ReadHold nothing(none);
}

TEST(RWLock, TheWriterCanLockRecursively)
{
    RWLock lock;
    lock.GetWriteLock();
    lock.GetReadLock();
    lock.GetWriteLock();
    EXPECT_TRUE(lock.TryGetReadLock());
    EXPECT_TRUE(lock.TryGetWriteLock());

    for (int holds = 5; holds > 0; --holds) {
        EXPECT_FALSE(CanRead(lock)) << holds;
        EXPECT_FALSE(CanWrite(lock)) << holds;
        lock.Unlock();
    }
    EXPECT_TRUE(CanWrite(lock));
}

TEST(RWLock, AWaitingWriterDoesNotBlockReaders)
{
    RWLock lock;
    lock.GetReadLock();

    std::promise<unsigned long> writer;
    std::future<void> wrote = std::async(std::launch::async, [&] {
        writer.set_value(Thread::CurrentThreadID());
        RWLock::WriteHold hold(lock);
    });
    test::WaitUntilAsleep(writer.get_future().get());

    EXPECT_TRUE(CanRead(lock));
    EXPECT_TRUE(lock.TryGetReadLock());
    lock.Unlock();
    EXPECT_FALSE(lock.TryGetWriteLock()) << "A read lock cannot be upgraded";
    lock.Unlock();
    wrote.get();
}

TEST(RWLock, AWriterExcludesReaders)
{
    RWLock lock;
    int first = 0;
    int second = 0;
    std::atomic<int> torn = 0;
    {
        vector<std::jthread> threads;
        for (int i = 0; i < 6; ++i) {
            threads.emplace_back([&, writes = i % 3 == 0] {
                for (int turn = 0; turn < 5'000; ++turn) {
                    if (writes) {
                        RWLock::WriteHold hold(lock);
                        ++first;
                        ++second;
                    } else {
                        RWLock::ReadHold hold(lock);
                        torn += first != second;
                    }
                }
            });
        }
    }
    EXPECT_EQ(first, 10'000);
    EXPECT_EQ(torn, 0);
}

#ifdef __SANITIZE_THREAD__
TEST(RWLock, ThreadSanitizerReportsALockOrderInversion)
{
    const auto lockInBothOrders = [] {
        RWLock a, b;
        for (auto [outer, inner] : {std::pair(&a, &b), std::pair(&b, &a)}) {
            RWLock::WriteHold first(outer);
            RWLock::ReadHold second(inner);
        }
        _exit(1);
    };
    EXPECT_DEATH(lockInBothOrders(), "lock-order-inversion");
}
#endif

TEST(Trigger, AutoResetReleasesOneWaiter)
{
    Trigger trigger;
    EXPECT_FALSE(trigger.Wait(0));

    std::atomic<int> through = 0;
    const auto wait = [&] {
        EXPECT_TRUE(trigger.Wait());
        ++through;
    };
    std::future<void> a = std::async(std::launch::async, wait);
    std::future<void> b = std::async(std::launch::async, wait);
    trigger.Signal();
    while (through == 0)
        std::this_thread::yield();
    EXPECT_FALSE(trigger.Wait(0.05f));
    EXPECT_EQ(through, 1);
    trigger.Signal();
}

TEST(Trigger, ManualResetStaysSetForAllCopies)
{
    Trigger trigger(false);
    const Trigger copy = trigger;
    const Trigger moved = std::move(trigger);
    EXPECT_FALSE(copy.Wait(0));

    trigger.Signal();
    EXPECT_TRUE(copy.Wait(0));
    EXPECT_TRUE(moved.Wait(std::nanf("")));
    trigger.Reset();
    EXPECT_FALSE(copy.Wait(0));

    EXPECT_TRUE(Trigger(false, true).Wait(0));
}

TEST(Trigger, HonorsTheTimeout)
{
    const auto start = std::chrono::steady_clock::now();
    EXPECT_FALSE(Trigger().Wait(0.25f));
    const std::chrono::duration<float> waited = std::chrono::steady_clock::now() - start;
    EXPECT_GE(waited.count(), 0.25f);
}

TEST(Semaphore, EachPostedUnitReleasesOneWait)
{
    Semaphore semaphore(1, 4);
    const Semaphore copy = semaphore;
    EXPECT_EQ(semaphore.Post(3), 1);
    for (int i = 0; i < 4; ++i)
        EXPECT_TRUE(copy.Wait(0)) << i;
    EXPECT_FALSE(copy.Wait(0));

    std::future<bool> got = std::async(std::launch::async, [&] { return copy.Wait(); });
    EXPECT_EQ(semaphore.Post(), 0);
    EXPECT_TRUE(got.get());
}

TEST(Semaphore, ThrowsAboveTheMaximumCount)
{
    Semaphore semaphore(3, 4);
    for (int units : {2, 0, -1}) {
        try {
            semaphore.Post(units);
            ADD_FAILURE() << units << " units were taken";
        } catch (const SyncException& e) {
            EXPECT_EQ(e.Error(), Err::CallFailed);
            EXPECT_EQ(e.Level(), LogLevel::FatalError);
        }
    }
    EXPECT_EQ(semaphore.Post(), 3);

    EXPECT_THROW(Semaphore(5, 4), SyncException);
    EXPECT_THROW(Semaphore(-1), SyncException);
}

}
