#pragma once

#include <algorithm>
#include <cstdio>
#include <utility>

#include <zelk/calltrace.h>
#include <zelk/lock.h>
#include <zelk/string.h>

namespace zelk {

/// A named FIFO queue for passing items between threads. It is a ring buffer that grows when it is
/// full and shrinks when Get finds it empty.
///
/// Thread-safe.
template <class T>
class Queue {
public:
    /// The name is truncated to 16 characters. If `growBy` is 0, the queue grows by a quarter, but
    /// by at least 64 items.
    explicit Queue(const char* name = "", unsigned int initial = 256, unsigned int growBy = 0);
    /// Copies the items.
    Queue(const Queue& other);
    Queue& operator=(const Queue&) = delete;
    /// Wakes all blocked threads and waits until they have left Get.
    ~Queue();

    /// Appends the item and returns the new number of items.
    unsigned int Add(T item);
    /// Inserts the item at the front and returns the new number of items.
    unsigned int AddHead(T item);

    /// Blocks until an item is available. Returns false on timeout or if the queue is unblocked.
    [[nodiscard]] bool Get(T& item, Timeout timeout);
    /// Does not block. Returns false if the queue is empty.
    [[nodiscard]] bool Get(T& item);

    unsigned int Count() const;
    void Clear(bool unblock = false, bool rearm = false);

    /// Wakes all blocked threads. Unless `rearm` is true, the blocking Get then returns false until
    /// Reset is called.
    void Unblock(bool rearm = false);
    void Reset();

    void Report(FILE* file) const;

private:
    using Guard = std::unique_lock<std::mutex>;

    Queue(const Queue& other, const Guard&);

    // These require m_Lock.

    unsigned int Capacity() const { return m_Slots.size(); }
    /// Grows the ring if adding an item would fill it.
    void GrowIfFull();
    /// Releases `lock` on success. Shrinks an empty ring to its initial size.
    bool Take(T& item, Guard& lock);
    void WakeAll(bool rearm);

    const String m_Name;
    const unsigned int m_Initial;
    const unsigned int m_GrowBy;

    mutable std::mutex m_Lock;
    vector<T> m_Slots;
    unsigned int m_Head = 0;
    unsigned int m_Count = 0;

    std::condition_variable m_Changed;
    unsigned int m_Waiting = 0;
    unsigned int m_WakeCount = 0; // incremented by each WakeAll
    bool m_Unblocked = false;
};

template <class T>
using TPodQueue = Queue<T>;
template <class T>
using TSmartQueue = Queue<T>;

template <class T>
Queue<T>::Queue(const char* name, unsigned int initial, unsigned int growBy)
    : m_Name(String(name).Left(16)),
      m_Initial(std::max(initial, 1U)),
      m_GrowBy(growBy),
      m_Slots(m_Initial)
{
}

template <class T>
Queue<T>::Queue(const Queue& other) : Queue(other, Guard(other.m_Lock))
{
}

template <class T>
Queue<T>::Queue(const Queue& other, const Guard&)
    : m_Name(other.m_Name),
      m_Initial(other.m_Initial),
      m_GrowBy(other.m_GrowBy),
      m_Slots(other.m_Slots),
      m_Head(other.m_Head),
      m_Count(other.m_Count),
      m_Unblocked(other.m_Unblocked)
{
}

template <class T>
Queue<T>::~Queue()
{
    Guard lock(m_Lock);
    WakeAll(false);
    m_Changed.wait(lock, [this] { return m_Waiting == 0; });
}

template <class T>
unsigned int Queue<T>::Add(T item)
{
    Guard lock(m_Lock);
    GrowIfFull();
    m_Slots[(m_Head + m_Count) % Capacity()] = std::move(item);
    m_Changed.notify_one();
    return ++m_Count;
}

template <class T>
unsigned int Queue<T>::AddHead(T item)
{
    Guard lock(m_Lock);
    GrowIfFull();
    const unsigned int head = (m_Head + Capacity() - 1) % Capacity();
    m_Slots[head] = std::move(item);
    m_Head = head;
    m_Changed.notify_one();
    return ++m_Count;
}

template <class T>
bool Queue<T>::Get(T& item, Timeout timeout)
{
    _CallEntry here;

    Guard lock(m_Lock);
    if (m_Unblocked)
        return false;

    ++m_Waiting;
    WaitUntil(m_Changed, lock, timeout,
              [this, before = m_WakeCount] { return m_Count > 0 || m_WakeCount != before; });
    if (--m_Waiting == 0)
        m_Changed.notify_all(); // the destructor may be waiting

    return !m_Unblocked && Take(item, lock);
}

template <class T>
bool Queue<T>::Get(T& item)
{
    Guard lock(m_Lock);
    return Take(item, lock);
}

template <class T>
unsigned int Queue<T>::Count() const
{
    Guard lock(m_Lock);
    return m_Count;
}

template <class T>
void Queue<T>::Clear(bool unblock, bool rearm)
{
    // The old items are destroyed after unlocking, because their destructors may use the queue.
    vector<T> slots(m_Initial);
    Guard lock(m_Lock);
    m_Slots.swap(slots);
    m_Head = m_Count = 0;
    if (unblock)
        WakeAll(rearm);
}

template <class T>
void Queue<T>::Unblock(bool rearm)
{
    Guard lock(m_Lock);
    WakeAll(rearm);
}

template <class T>
void Queue<T>::Reset()
{
    Guard lock(m_Lock);
    m_Unblocked = false;
}

template <class T>
void Queue<T>::Report(FILE* file) const
{
    Guard lock(m_Lock);
    const unsigned int count = m_Count;
    const unsigned int capacity = Capacity();
    lock.unlock();

    _DoFTrace(file, "\tQueue '%s' (item size = %u):\t%u Items.\tCurrent size = %u (initial = %u)\n",
              m_Name.c_str(), static_cast<unsigned int>(sizeof(T)), count, capacity, m_Initial);
}

template <class T>
void Queue<T>::GrowIfFull()
{
    const unsigned int capacity = Capacity();
    if (m_Count + 1 < capacity)
        return;

    vector<T> slots(capacity + (m_GrowBy ? m_GrowBy : std::clamp(capacity / 4, 64U, 0x100000U)));
    std::rotate(m_Slots.begin(), m_Slots.begin() + m_Head, m_Slots.end());
    std::move(m_Slots.begin(), m_Slots.end(), slots.begin());
    m_Slots = std::move(slots);
    m_Head = 0;
}

template <class T>
bool Queue<T>::Take(T& item, Guard& lock)
{
    if (m_Count == 0) {
        if (Capacity() > m_Initial)
            m_Slots = vector<T>(m_Initial);
        m_Head = 0;
        return false;
    }

    T taken = std::exchange(m_Slots[m_Head], T());
    m_Head = (m_Head + 1) % Capacity();
    --m_Count;

    // The assignment destroys the old value of `item`, whose destructor may use the queue.
    lock.unlock();
    item = std::move(taken);
    return true;
}

template <class T>
void Queue<T>::WakeAll(bool rearm)
{
    if (m_Unblocked)
        return;
    m_Unblocked = !rearm;
    ++m_WakeCount;
    m_Changed.notify_all();
}

}
