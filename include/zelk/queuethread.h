#pragma once

#include <zelk/queue.h>
#include <zelk/thread.h>

namespace zelk {

/// A thread that calls the items of a queue, one after the other.
template <class T>
class TQueueThread : public Thread {
public:
    explicit TQueueThread(const String& name) : Thread(name), m_Queue(name.c_str()) {}

    /// Adds an item and starts the thread.
    void Push(T item)
    {
        m_Queue.Add(std::move(item));
        if (!IsRunning())
            Start();
    }

    /// Calls what is still queued on the calling thread.
    void Flush()
    {
        while (m_Queue.Count() > 0)
            Execute();
    }

protected:
    bool Execute() override
    {
        T item{};
        if (m_Queue.Get(item, 0.1f))
            item();
        return true;
    }

private:
    TPodQueue<T> m_Queue;
};

}
