#include <zelk/adaptivemutex.h>

#include <chrono>
#include <thread>

namespace zelk {
namespace {

bool TryLockBriefly(std::mutex& mutex)
{
    using Clock = std::chrono::steady_clock;
    constexpr std::chrono::microseconds k_Patience(50);

    if (mutex.try_lock())
        return true;
    for (const Clock::time_point end = Clock::now() + k_Patience; Clock::now() < end;) {
        std::this_thread::yield(); // the owner may be waiting for this core
        if (mutex.try_lock())
            return true;
    }
    return false;
}

}

void AdaptiveMutex::lock()
{
    // ThreadSanitizer checks the lock order only for locks that were taken with `lock`.
#ifdef __SANITIZE_THREAD__
    constexpr bool k_Retries = false;
#else
    constexpr bool k_Retries = true;
#endif
    if (!k_Retries || !TryLockBriefly(m_Mutex))
        m_Mutex.lock();
}

}
