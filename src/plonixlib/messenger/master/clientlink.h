#pragma once

#include <atomic>

#include <zelk/guarded.h>

#include "messenger/transport/messagequeue.h"
#include "messenger/transport/sendsocket.h"

namespace plonix {

class ClientConnectMsg;

/// The master's connection to one client: a socket and the messages that it has not yet accepted.
///
/// Thread-safe: the lock serialises all use of the socket.
class ClientLink {
public:
    /// Without a socket, the link stands for the master itself.
    explicit ClientLink(std::shared_ptr<ClientConnectMsg> client,
                        std::unique_ptr<SendSocket> socket = nullptr);

    const std::shared_ptr<ClientConnectMsg>& Client() const { return m_Client; }
    bool IsLocal() const { return m_Local; }

    /// Returns false if the link is closed. Throws if the message cannot be packed or is too large.
    [[nodiscard]] bool Push(const MessagePtr& message);
    /// The same for the last message: the link is closed to later ones.
    [[nodiscard]] bool PushLast(const MessagePtr& message);
    /// Hands the oldest message to the socket and returns it. Returns null if there is none or the
    /// socket refuses it.
    MessagePtr SendNext();
    /// Returns nothing if the queue is empty.
    std::optional<TimePoint> NextRetry(TimePoint now) const;
    size_t QueueSize() const { return m_State.Lock()->queue.size(); }

    /// Discards the queue. What the socket has accepted may leave until `lingerUntil`.
    void Close(TimePoint lingerUntil);

    /// Set once the master has queued its whole answer to the client's ClientConnectMsg.
    std::atomic<bool> welcomed = false;
    /// Set while a task that sends the queue is waiting to run.
    std::atomic<bool> sendScheduled = false;

private:
    struct State {
        bool Add(const MessagePtr& message);

        std::unique_ptr<SendSocket> socket;
        MessageQueue queue;
        bool complete = false; // the last message has been added
    };

    const std::shared_ptr<ClientConnectMsg> m_Client;
    const bool m_Local;
    Guarded<State> m_State;
};

using LinkPtr = std::shared_ptr<ClientLink>;

}
