#pragma once

#include <atomic>
#include <memory>

namespace zelk {

/// A default-constructed `T` that is created on first use. Until then it takes one pointer, which
/// suits the rarely used members of numerous objects.
///
/// Thread-safe, as far as `T` is. Threads that race for the first use may each construct a `T`, of
/// which only one is kept.
template <class T>
class Lazy {
public:
    Lazy() = default;
    Lazy(const Lazy& other)
    {
        if (const T* value = other.IfCreated())
            m_Value = std::make_unique<T>(*value).release();
    }
    Lazy& operator=(const Lazy&) = delete;
    ~Lazy() { std::default_delete<T>()(m_Value); }

    T& operator*() const
    {
        T* held = m_Value;
        if (held)
            return *held;

        auto created = std::make_unique<T>();
        return m_Value.compare_exchange_strong(held, created.get()) ? *created.release() : *held;
    }
    T* operator->() const { return &**this; }

    /// Returns null before the first use.
    T* IfCreated() const { return m_Value; }

private:
    mutable std::atomic<T*> m_Value = nullptr;
};

}
