#pragma once

#include <memory>
#include <optional>
#include <span>

#include <zmq.hpp>

#include <plonix/clock.h>
#include <zelk/string.h>

namespace plonix {

/// The largest ZeroMQ message that a socket accepts, after encryption.
inline constexpr int64_t k_MaxWireSize = 256 << 20;

/// Calls a ZeroMQ function again for as long as signals interrupt it.
auto RetryInterrupted(const auto& call)
{
    while (true) {
        try {
            return call();
        } catch (const zmq::error_t& e) {
            if (e.num() != EINTR)
                throw;
        }
    }
}

/// A socket in the process's ZeroMQ context, with the farm's standard options.
///
/// Not thread-safe, but the socket and its events may be used by different threads. Failures throw
/// zmq::error_t.
class ZmqSocket {
public:
    explicit ZmqSocket(zmq::socket_type type);
    ~ZmqSocket();
    ZmqSocket(const ZmqSocket&) = delete;
    ZmqSocket& operator=(const ZmqSocket&) = delete;

    zmq::socket_t* operator->() { return &m_Socket; }

    /// Returns nothing if no message is waiting.
    std::optional<zmq::message_t> Receive();
    zmq::pollitem_t PollItem() { return {m_Socket.handle(), 0, ZMQ_POLLIN, 0}; }

    /// Lets unsent messages leave for this long after the socket is destroyed, unless the user has
    /// set "PLONIX_ZMQ_LINGER".
    void Linger(Duration duration);

    /// Records the ZMQ_EVENT_* bits in `events`. Also makes the destructor wait until ZeroMQ has
    /// finished lingering and released the port.
    void Monitor(int events = 0);
    std::optional<int> NextEvent();
    zmq::pollitem_t EventPollItem() { return {m_Events.handle(), 0, ZMQ_POLLIN, 0}; }

private:
    std::optional<int> ReadEvent(zmq::recv_flags flags);

    std::shared_ptr<zmq::context_t> m_Context;
    zmq::socket_t m_Socket;
    zmq::socket_t m_Events;
};

/// An encrypted receiving socket that is not yet bound.
class ListenSocket : public ZmqSocket {
public:
    /// `events` are the ZMQ_EVENT_* bits to monitor, if any.
    explicit ListenSocket(const String& secretKey, int events = 0);
};

/// Blocks until an item is readable or the deadline has passed. May return early.
void PollUntil(std::span<zmq::pollitem_t> items, TimePoint deadline);

/// An endpoint for connecting two sockets within this process.
std::string UniqueInprocEndpoint();

/// Terminates the context once its last socket is closed, which waits for lingering messages. A
/// later socket creates a new context.
void ReleaseZmqContext();

}
