#pragma once

#include <mutex>

namespace zelk {

/// A mutex for short sections that many threads compete for. A thread that finds it locked retries
/// for some microseconds before it sleeps, because being woken takes longer than that.
///
/// Not recursive. Use it as `Guarded<T, AdaptiveMutex>`.
class AdaptiveMutex {
public:
    void lock();
    void unlock() { m_Mutex.unlock(); }

private:
    std::mutex m_Mutex;
};

}
