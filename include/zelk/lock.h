#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <utility>

#include <zelk/timeout.h>

namespace zelk {

/// Holds a lock until the scope ends, or until Unlock. A null lock gives a scope that holds
/// nothing. Can be moved, for instance out of a function.
template <class Lock, void (Lock::*Take)(), void (Lock::*Give)()>
class [[nodiscard]] ScopedLock {
public:
    ScopedLock() = default;
    [[nodiscard]] explicit ScopedLock(Lock& lock) : ScopedLock(&lock) {}
    [[nodiscard]] explicit ScopedLock(Lock* lock) : m_Lock(lock)
    {
        if (m_Lock)
            (m_Lock->*Take)();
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
            (lock->*Give)();
    }

private:
    Lock* m_Lock = nullptr;
};

/// A mutex that the thread holding it may enter again.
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

/// Many readers or one writer.
///
/// Readers get in while no writer holds the lock, past writers that wait, so they may nest. The
/// writing thread may read and write again; each hold needs its own Unlock. There is no upgrade:
/// a thread that holds the lock for reading only and asks to write waits for itself.
class RWLock {
public:
    RWLock() = default;
    RWLock(const RWLock&) = delete;
    RWLock& operator=(const RWLock&) = delete;

    void GetReadLock();
    void GetWriteLock();
    [[nodiscard]] bool TryGetReadLock();
    [[nodiscard]] bool TryGetWriteLock();
    /// Gives back one hold of the calling thread, of either kind.
    void Unlock();

    using ReadHold = ScopedLock<RWLock, &RWLock::GetReadLock, &RWLock::Unlock>;
    using WriteHold = ScopedLock<RWLock, &RWLock::GetWriteLock, &RWLock::Unlock>;

private:
    bool WritingHere() const;

    std::atomic<int> m_Holds = 0; // above 0: of readers; below 0: of the writing thread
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
