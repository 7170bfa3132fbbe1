#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <utility>

#include <zelk/timeout.h>

namespace zelk {

/// Holds a lock until it is destroyed or Unlock is called. Holds nothing if the lock is null.
///
/// Movable. Not thread-safe: it belongs to the thread that acquired the lock.
template <class Lock, void (Lock::*Acquire)(), void (Lock::*Release)()>
class [[nodiscard]] ScopedLock {
public:
    ScopedLock() = default;
    [[nodiscard]] explicit ScopedLock(Lock& lock) : ScopedLock(&lock) {}
    [[nodiscard]] explicit ScopedLock(Lock* lock) : m_Lock(lock)
    {
        if (m_Lock)
            (m_Lock->*Acquire)();
    }
    ScopedLock(ScopedLock&& other) noexcept : m_Lock(std::exchange(other.m_Lock, nullptr)) {}
    ScopedLock& operator=(ScopedLock other) noexcept
    {
        std::swap(m_Lock, other.m_Lock);
        return *this;
    }
    ~ScopedLock() { Unlock(); }

    void Unlock()
    {
        if (Lock* lock = std::exchange(m_Lock, nullptr))
            (lock->*Release)();
    }

private:
    Lock* m_Lock = nullptr;
};

/// A recursive mutex. Thread-safe.
template <class Mutex = std::recursive_mutex>
class CommonMutex {
public:
    void Enter() { m_Mutex.lock(); }
    void Leave() { m_Mutex.unlock(); }
    [[nodiscard]] bool TryEnter() { return m_Mutex.try_lock(); }

    using Hold = ScopedLock<CommonMutex, &CommonMutex::Enter, &CommonMutex::Leave>;

private:
    Mutex m_Mutex;
};

/// A recursive reader-writer lock. Thread-safe.
///
/// Readers do not wait for writers that are only waiting, so read locks can nest. The thread that
/// holds the write lock can acquire further read and write locks; each needs its own Unlock.
/// Upgrading is not supported: a thread that holds only a read lock and requests the write lock
/// deadlocks.
class RWLock {
public:
    RWLock() = default;
    ~RWLock();
    RWLock(const RWLock&) = delete;
    RWLock& operator=(const RWLock&) = delete;

    void GetReadLock();
    void GetWriteLock();
    [[nodiscard]] bool TryGetReadLock();
    [[nodiscard]] bool TryGetWriteLock();
    /// Releases the calling thread's most recent read or write lock.
    void Unlock();

    using ReadHold = ScopedLock<RWLock, &RWLock::GetReadLock, &RWLock::Unlock>;
    using WriteHold = ScopedLock<RWLock, &RWLock::GetWriteLock, &RWLock::Unlock>;

private:
    /// Adds a hold if the calling thread already has the write lock.
    bool TryReenter();
    bool TryAddReader();
    bool TrySetWriter();

    std::atomic<int> m_Holds = 0; // positive: read locks; negative: the writer's locks
    std::atomic<unsigned long> m_Writer = 0;
};

/// Blocks until `ready` returns true. Returns false on timeout.
template <class Ready>
bool WaitUntil(std::condition_variable& changed, std::unique_lock<std::mutex>& lock,
               Timeout timeout, Ready ready)
{
    // A timed wait sleeps for the kernel's timer slack even when the timeout is zero.
    if (timeout.Duration().count() == 0)
        return ready();
    return changed.wait_for(lock, timeout.Duration(), ready);
}

}
