#include <cerrno>

#include <zelk/calltrace.h>
#include <zelk/lock.h>
#include <zelk/semaphore.h>

namespace zelk {

struct Semaphore::Units {
    const int maximum;
    int free;
    std::mutex lock;
    std::condition_variable changed;
};

Semaphore::Semaphore(int initial, int maximum) : m_Units(std::make_shared<Units>(maximum, initial))
{
    if (initial < 0 || maximum < 1 || initial > maximum)
        SyncException::Throw("Semaphore", "Semaphore", Err::NotCreated, "CreateSemaphore failed",
                             EINVAL);
}

bool Semaphore::Wait(Timeout timeout) const
{
    _CallEntry here;

    std::unique_lock lock(m_Units->lock);
    if (!WaitUntil(m_Units->changed, lock, timeout, [this] { return m_Units->free > 0; }))
        return false;
    --m_Units->free;
    return true;
}

int Semaphore::Post(int units)
{
    std::unique_lock lock(m_Units->lock);
    const int before = m_Units->free;
    if (units < 1 || units > m_Units->maximum - before) {
        lock.unlock();
        SyncException::Throw("Semaphore", "Post", Err::CallFailed, "ReleaseSemaphore failed",
                             EOVERFLOW);
    }

    m_Units->free += units;
    if (units == 1)
        m_Units->changed.notify_one();
    else
        m_Units->changed.notify_all();
    return before;
}

}
