#pragma once

#include <mutex>

#include <zelk/log.h>
#include <zelk/queue.h>
#include <zelk/thread.h>

namespace zelk {

/// A thread that invokes queued callables in order. An exception from one is logged and does not
/// affect the others.
///
/// To stop it, call Signal(0), WaitFor and Flush. Items pushed after Signal(0) run in Flush.
///
/// Thread-safe.
template <class T>
class TQueueThread : public Thread {
public:
    explicit TQueueThread(const String& name) : Thread(name), m_Queue(name.c_str()) {}

    /// Queues an item. The first call starts the thread.
    void Push(T item)
    {
        m_Queue.Add(std::move(item));
        std::call_once(m_Started, [this] { Start(); });
    }

    /// Runs the remaining items on the calling thread.
    void Flush()
    {
        while (m_Queue.Count() > 0) {
            try {
                Execute();
            } catch (const std::exception&) {
                Exception::Current([this](const Exception* e) { OnException(e); });
            }
        }
    }

protected:
    bool Execute() override
    {
        T item{};
        if (m_Queue.Get(item, 0.1f))
            item();
        return true;
    }
    bool OnException(const Exception* e) override
    {
        if (!e)
            return Thread::OnException(e);
        LogWarning("Thread " + Name() + " goes on after an exception: " + e->Message());
        return true;
    }

private:
    TPodQueue<T> m_Queue;
    std::once_flag m_Started;
};

}
