#pragma once

#include <atomic>
#include <optional>

#include <plonix/clock.h>
#include <zelk/guarded.h>

#include "messenger/transport/messagelog.h"
#include "messenger/transport/receivedframe.h"

namespace plonix {

/// Hands a client's received messages to the program in order: on the task pool if it runs, and
/// otherwise, or in a master, through the read queue.
///
/// Unpacking a job needs its product and the path translations. While a message that changes those
/// has not been handled, later frames therefore stay packed until the program takes them.
///
/// Thread-safe. Triggers MessageReceivedEvt without its lock.
class Inbox {
public:
    /// Unpacks, counts and logs a frame from the master. Returns null if it is malformed.
    MessagePtr Unpack(const ReceivedFrame& frame);
    void RecordReceived(const Message& message);

    void Deliver(const FramePtr& frame);
    void Deliver(const MessagePtr& message);
    /// Like Deliver, but uses the calling thread instead of the task pool.
    void DeliverHere(const MessagePtr& message);

    // The read queue

    /// Returns null if the queue is empty. The previous message must have been handled.
    MessagePtr Take();
    void Wait(Duration timeout);
    void InterruptWait();
    size_t Size() const;
    void Purge();

    uint64 ReceivedCount() const { return m_ReceivedCount; }
    MessageLog& ReceivedLog() { return m_ReceivedLog; }
    MessageLog& ProcessedLog() { return m_ProcessedLog; }

private:
    /// Holds one of the two.
    struct Entry {
        MessagePtr message;
        FramePtr frame;
    };

    struct State {
        std::deque<Entry> entries;
        size_t barriers = 0; // queued messages that affect how jobs are unpacked
        bool handlingBarrier = false;
        bool interrupted = false;
    };

    void Push(Entry entry);
    std::optional<Entry> Pop();
    void Announce(const MessagePtr& message);

    Guarded<State> m_State;
    std::condition_variable m_Changed;
    std::atomic<uint64> m_ReceivedCount = 0;
    MessageLog m_ReceivedLog;
    MessageLog m_ProcessedLog;
};

}
