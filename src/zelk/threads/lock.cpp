#include <zelk/lock.h>
#include <zelk/thread.h>

namespace zelk {

bool RWLock::IsWriter() const
{
    return m_Holds < 0 && m_Writer == Thread::CurrentThreadID();
}

bool RWLock::TryGetReadLock()
{
    if (IsWriter()) {
        --m_Holds;
        return true;
    }

    int holds = m_Holds;
    while (holds >= 0) {
        if (m_Holds.compare_exchange_weak(holds, holds + 1))
            return true;
    }
    return false;
}

bool RWLock::TryGetWriteLock()
{
    if (IsWriter()) {
        --m_Holds;
        return true;
    }

    int free = 0;
    if (!m_Holds.compare_exchange_strong(free, -1))
        return false;
    m_Writer = Thread::CurrentThreadID();
    return true;
}

void RWLock::GetReadLock()
{
    while (!TryGetReadLock()) {
        if (const int holds = m_Holds; holds < 0)
            m_Holds.wait(holds);
    }
}

void RWLock::GetWriteLock()
{
    while (!TryGetWriteLock()) {
        if (const int holds = m_Holds; holds != 0)
            m_Holds.wait(holds);
    }
}

void RWLock::Unlock()
{
    const int holds = m_Holds;
    if (holds < -1) {
        ++m_Holds;
        return;
    }

    if (holds == -1) {
        m_Writer = 0;
        m_Holds = 0;
    } else if (--m_Holds > 0) {
        return;
    }
    m_Holds.notify_all();
}

}
