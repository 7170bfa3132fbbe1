#include <zelk/calltrace.h>
#include <zelk/lock.h>
#include <zelk/trigger.h>

namespace zelk {

SyncException::SyncException(const String& module, const String& method, int error,
                             const String& message, int osError, const String& debugMessage)
    : Exception(module, method, error, message, osError, debugMessage, LogLevel::FatalError)
{
}

void SyncException::Throw(const String& module, const String& method, int error,
                          const String& message, int osError, const String& debugMessage)
{
    LogAndThrow(SyncException(module, method, error, message, osError, debugMessage));
}

struct Trigger::Event {
    const bool autoReset;
    bool set;
    std::mutex lock;
    std::condition_variable changed;
};

Trigger::Trigger(bool autoReset, bool initiallySet)
    : m_Event(std::make_shared<Event>(autoReset, initiallySet))
{
}

void Trigger::Signal()
{
    // Notify while holding the lock, because a waiter may destroy the event as soon as it returns.
    std::lock_guard guard(m_Event->lock);
    m_Event->set = true;
    if (m_Event->autoReset)
        m_Event->changed.notify_one();
    else
        m_Event->changed.notify_all();
}

void Trigger::Reset()
{
    std::lock_guard guard(m_Event->lock);
    m_Event->set = false;
}

bool Trigger::Wait(Timeout timeout) const
{
    _CallEntry here;

    std::unique_lock lock(m_Event->lock);
    if (!WaitUntil(m_Event->changed, lock, timeout, [this] { return m_Event->set; }))
        return false;
    if (m_Event->autoReset)
        m_Event->set = false;
    return true;
}

}
