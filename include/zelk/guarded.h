#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <shared_mutex>
#include <utility>

namespace zelk {

/// Access to a guarded value. Holds the value's mutex until it is destroyed. Movable.
template <class T, class Lock = std::unique_lock<std::mutex>>
class [[nodiscard]] Locked {
public:
    Locked(T& value, typename Lock::mutex_type& mutex) : m_Lock(mutex), m_Value(&value) {}

    T* operator->() const { return m_Value; }
    T& operator*() const& { return *m_Value; }
    /// The reference would outlive the lock.
    T& operator*() const&& = delete;

    /// Releases the mutex until `changed` is notified and `ready()` is true.
    template <class Ready>
    void Wait(std::condition_variable& changed, Ready ready)
    {
        changed.wait(m_Lock, std::move(ready));
    }

    /// Like Wait, but returns false on timeout.
    template <class Rep, class Period, class Ready>
    bool WaitFor(std::condition_variable& changed, std::chrono::duration<Rep, Period> timeout,
                 Ready ready)
    {
        return changed.wait_for(m_Lock, timeout, std::move(ready));
    }

    template <class Ready>
    bool WaitUntil(std::condition_variable& changed, std::chrono::steady_clock::time_point deadline,
                   Ready ready)
    {
        return changed.wait_until(m_Lock, deadline, std::move(ready));
    }

private:
    Lock m_Lock;
    T* m_Value;
};

/// A value and the mutex that protects it. The value is only accessible while the mutex is held.
///
/// Thread-safe. The default mutex is not recursive.
///
///     Guarded<std::set<UID>> m_Dirty;
///
///     m_Dirty.Lock()->insert(id);
///     auto taken = m_Dirty.With([](std::set<UID>& dirty) { return std::exchange(dirty, {}); });
template <class T, class Mutex = std::mutex>
class Guarded {
public:
    using Hold = Locked<T, std::unique_lock<Mutex>>;
    using ConstHold = Locked<const T, std::unique_lock<Mutex>>;

    Guarded() = default;
    explicit Guarded(T value) : m_Value(std::move(value)) {}

    Hold Lock() { return {m_Value, m_Mutex}; }
    ConstHold Lock() const { return {m_Value, m_Mutex}; }

    /// Locks for reading, concurrently with other readers.
    auto Read() const
        requires requires(Mutex& mutex) { mutex.lock_shared(); }
    {
        return Locked<const T, std::shared_lock<Mutex>>(m_Value, m_Mutex);
    }

    /// Calls `use(value)` under the lock. The result is returned by value, so that no reference
    /// escapes.
    template <class Use>
    auto With(Use&& use)
    {
        const std::lock_guard lock(m_Mutex);
        return std::invoke(std::forward<Use>(use), m_Value);
    }

    template <class Use>
    auto With(Use&& use) const
    {
        const std::lock_guard lock(m_Mutex);
        return std::invoke(std::forward<Use>(use), m_Value);
    }

    [[nodiscard]] T Copy() const
    {
        const std::lock_guard lock(m_Mutex);
        return m_Value;
    }

    /// Returns the old value, so that it is destroyed outside the lock.
    T Exchange(T value)
    {
        const std::lock_guard lock(m_Mutex);
        return std::exchange(m_Value, std::move(value));
    }

private:
    mutable Mutex m_Mutex;
    T m_Value{};
};

/// A guarded value with many readers (Read) or one writer (Lock).
template <class T>
using SharedGuarded = Guarded<T, std::shared_mutex>;

}
