#pragma once

#include <mutex>

#include <zelk/log.h>
#include <zelk/queue.h>
#include <zelk/thread.h>

namespace zelk {

/// A thread that calls the items of a queue, one after the other. One that fails doesn't keep it
/// from the others.
///
/// Its owner ends it with Signal(0), WaitFor and Flush. What is pushed after it was told to stop
/// waits for Flush, too.
template <class T>
class TQueueThread : public Thread {
public:
    explicit TQueueThread(const String& name) : Thread(name), m_Queue(name.c_str()) {}

    /// Adds an item. The first one starts the thread.
    void Push(T item)
    {
        m_Queue.Add(std::move(item));
        std::call_once(m_Started, [this] { Start(); });
    }

    /// Calls what is still queued on the calling thread.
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
