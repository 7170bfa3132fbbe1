#pragma once

#include <atomic>

#include <zelk/types.h>

namespace zelk {

/// A base class that counts the live objects of `T`, for statistics reports. Thread-safe.
template <class T>
class InstanceCount {
public:
    static uint64 LiveInstances() { return s_Count.load(std::memory_order_relaxed); }

protected:
    InstanceCount() { s_Count.fetch_add(1, std::memory_order_relaxed); }
    InstanceCount(const InstanceCount&) : InstanceCount() {}
    InstanceCount& operator=(const InstanceCount&) = default;
    ~InstanceCount() { s_Count.fetch_sub(1, std::memory_order_relaxed); }

private:
    static inline std::atomic<uint64> s_Count = 0;
};

}
