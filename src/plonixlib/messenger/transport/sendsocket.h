#pragma once

#include <functional>

#include <plonix/keys.h>

#include "messenger/transport/zmqsocket.h"

namespace plonix {

class Message;

/// Packs the message. Throws if that fails or if no peer would accept a message of its size.
void PackForSending(Message& message);

/// An encrypted sending socket. It connects in the background and buffers messages meanwhile.
///
/// Not thread-safe. Failures throw zmq::error_t.
class SendSocket : public ZmqSocket {
public:
    /// `events` are the ZMQ_EVENT_* bits to monitor, if any.
    SendSocket(const String& endpoint, const KeyPair& ownKeys, const String& serverKey,
               int events = 0);

    const String& Endpoint() const { return m_Endpoint; }
    /// Returns true when the peer has proved that it has the key. `onFailure` is called for each
    /// handshake that has failed. Both depend on the monitored events.
    bool HasAccepted(const std::function<void()>& onFailure = [] {});

    /// Returns false, and sends nothing, while the socket's buffer is full.
    [[nodiscard]] bool TrySend(Message& message);

    /// When to repeat a refused send: soon while the peer keeps reading, rarely once it has stalled.
    TimePoint NextRetry(TimePoint now) const;

private:
    String m_Endpoint;
    std::optional<TimePoint> m_FullSince;
};

}
