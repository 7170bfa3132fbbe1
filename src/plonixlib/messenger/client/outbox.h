#pragma once

#include <atomic>
#include <functional>
#include <set>
#include <thread>

#include <zelk/guarded.h>

#include "messenger/transport/messagelog.h"
#include "messenger/transport/messagequeue.h"
#include "messenger/transport/sendsocket.h"

namespace plonix {

/// A client's unsent messages. They survive reconnections.
///
/// Whoever adds a message also hands it to the socket, which never blocks. What the socket refuses
/// stays at the front, and the messenger's thread retries it with Flush.
///
/// Thread-safe: the lock serialises all use of the attached socket.
class Outbox {
public:
    /// `onBacklog` is called, without the lock, when a retry becomes necessary.
    explicit Outbox(std::function<void()> onBacklog) : m_OnBacklog(std::move(onBacklog)) {}

    /// Throws if the message cannot be packed or is too large.
    void Send(const MessagePtr& message);
    /// Overtakes the other messages, ignores immediate mode and lasts only for this connection.
    void SendFirst(const MessagePtr& message);
    void SetImmediateMode(bool on);

    /// Returns whether the message has left the outbox. Only waits between BeginRun and EndRun.
    bool WaitUntilSent(const UID& messageID, TimePoint deadline);
    void BeginRun();
    void EndRun();

    // The life of one connection

    /// Sends `hello` past the queue. The socket must outlive the call of Detach.
    void Attach(SendSocket& socket, const MessagePtr& hello);
    /// Starts sending.
    void Open();
    /// Sends everything queued so far and then `last`. Later messages wait for the next connection.
    void Finish(const MessagePtr& last);
    /// Stops using the socket.
    void Detach();
    /// Discards the messages that only made sense on the connection that has ended.
    void EndConnection();

    /// Returns when to call it again, or nothing if no message is waiting for the socket. Throws
    /// zmq::error_t; the failed message stays at the front.
    std::optional<TimePoint> Flush();

    size_t Size() const;
    void Purge();
    uint64 SentCount() const { return m_SentCount; }
    /// Empty without a socket.
    String Endpoint() const;
    MessageLog& SentLog() { return m_SentLog; }

private:
    enum class Gate { Closed, Open, Finishing };

    struct State {
        /// The queue whose front is to be sent now; null if there is none.
        MessageQueue* NextQueue();
        void Add(MessageQueue& queue, const MessagePtr& message);
        void RemovePending(const Message& message);

        // In sending order.
        MessageQueue first;
        MessageQueue immediate;
        MessageQueue queued;
        std::multiset<UID> pending;

        SendSocket* socket = nullptr;
        Gate gate = Gate::Closed;
        bool immediateMode = false;
        std::thread::id immediateThread;
        bool backlog = false;
        int runs = 0;
    };

    struct Attempt {
        MessagePtr sent{};
        std::optional<TimePoint> retry{}; // set if the socket refused the message
        bool newBacklog = false;
    };

    static Attempt SendNext(State& state);
    void TryFlush();
    void RecordSent(const Message& message);

    const std::function<void()> m_OnBacklog;
    Guarded<State> m_State;
    std::condition_variable m_PendingChanged;
    std::atomic<uint64> m_SentCount = 0;
    MessageLog m_SentLog;
};

}
