#include <zelk/lock.h>
#include <zelk/thread.h>

// RWLock is built on atomics, so ThreadSanitizer needs annotations to treat it as a mutex and to
// report lock-order inversions. The writer's nested holds are not annotated.
#ifdef __SANITIZE_THREAD__
#include <sanitizer/tsan_interface.h>
#define TSAN_MUTEX(event, ...) __tsan_mutex_##event(this, __VA_ARGS__)
#else
#define TSAN_MUTEX(event, ...) static_cast<void>(0)
#endif

namespace zelk {

RWLock::~RWLock()
{
    TSAN_MUTEX(destroy, 0);
}

void RWLock::GetReadLock()
{
    if (TryReenter())
        return;

    TSAN_MUTEX(pre_lock, __tsan_mutex_read_lock);
    while (!TryAddReader()) {
        if (const int holds = m_Holds; holds < 0)
            m_Holds.wait(holds);
    }
    TSAN_MUTEX(post_lock, __tsan_mutex_read_lock, 0);
}

void RWLock::GetWriteLock()
{
    if (TryReenter())
        return;

    TSAN_MUTEX(pre_lock, 0);
    while (!TrySetWriter()) {
        if (const int holds = m_Holds; holds != 0)
            m_Holds.wait(holds);
    }
    TSAN_MUTEX(post_lock, 0, 0);
}

bool RWLock::TryGetReadLock()
{
    if (TryReenter())
        return true;

    TSAN_MUTEX(pre_lock, __tsan_mutex_try_lock | __tsan_mutex_read_lock);
    const bool locked = TryAddReader();
    TSAN_MUTEX(post_lock,
               __tsan_mutex_try_lock | __tsan_mutex_read_lock
                   | (locked ? 0 : __tsan_mutex_try_lock_failed),
               0);
    return locked;
}

bool RWLock::TryGetWriteLock()
{
    if (TryReenter())
        return true;

    TSAN_MUTEX(pre_lock, __tsan_mutex_try_lock);
    const bool locked = TrySetWriter();
    TSAN_MUTEX(post_lock, __tsan_mutex_try_lock | (locked ? 0 : __tsan_mutex_try_lock_failed), 0);
    return locked;
}

void RWLock::Unlock()
{
    const int holds = m_Holds;
    if (holds < -1) {
        ++m_Holds;
        return;
    }

    TSAN_MUTEX(pre_unlock, holds > 0 ? __tsan_mutex_read_lock : 0);
    if (holds == -1) {
        m_Writer = 0;
        m_Holds = 0;
        m_Holds.notify_all();
    } else if (--m_Holds == 0) {
        m_Holds.notify_all();
    }
    TSAN_MUTEX(post_unlock, holds > 0 ? __tsan_mutex_read_lock : 0);
}

bool RWLock::TryReenter()
{
    if (m_Holds >= 0 || m_Writer != Thread::CurrentThreadID())
        return false;
    --m_Holds;
    return true;
}

bool RWLock::TryAddReader()
{
    int holds = m_Holds;
    while (holds >= 0) {
        if (m_Holds.compare_exchange_weak(holds, holds + 1))
            return true;
    }
    return false;
}

bool RWLock::TrySetWriter()
{
    int unlocked = 0;
    if (!m_Holds.compare_exchange_strong(unlocked, -1))
        return false;
    m_Writer = Thread::CurrentThreadID();
    return true;
}

}
