#include "messenger/transport/sendsocket.h"

#include <plonix/frame.h>
#include <zelk/format.h>
#include <zelk/log.h>

namespace plonix {

using namespace std::chrono_literals;

void PackForSending(Message& message)
{
    // CURVE adds a command name, a nonce, an authenticator and a flags byte.
    constexpr size_t k_EncryptionOverhead = 33;
    constexpr size_t k_MaxFrameSize = k_MaxWireSize - k_EncryptionOverhead;

    const size_t size = FrameSize(message);
    if (size > k_MaxFrameSize)
        Exception::Throw("Messenger", "Send", Err::TooLarge,
                         SFormat("%s of %zu bytes exceeds the limit of %zu bytes",
                                 message.TypeName(), size, k_MaxFrameSize));
}

SendSocket::SendSocket(const String& endpoint, const KeyPair& ownKeys, const String& serverKey,
                       int events)
try : ZmqSocket(zmq::socket_type::push), m_Endpoint(endpoint) {
    (*this)->set(zmq::sockopt::curve_serverkey, serverKey.c_str());
    (*this)->set(zmq::sockopt::curve_publickey, ownKeys.publicKey.c_str());
    (*this)->set(zmq::sockopt::curve_secretkey, ownKeys.secretKey.c_str());
    if (events != 0)
        Monitor(events);
    RetryInterrupted([&] { (*this)->connect(endpoint.c_str()); });
    LogDebug("... connecting to: " + endpoint);
} catch (const zmq::error_t& e) {
    LogError("FAILED to connect to " + endpoint + ": " + e.what()); // rethrown implicitly
}

bool SendSocket::HasAccepted(const std::function<void()>& onFailure)
{
    while (const std::optional<int> event = NextEvent()) {
        if (event == ZMQ_EVENT_HANDSHAKE_SUCCEEDED)
            return true;
        if (event != ZMQ_EVENT_DISCONNECTED && event != ZMQ_EVENT_CONNECT_RETRIED)
            onFailure();
    }
    return false;
}

bool SendSocket::TrySend(Message& message)
{
    // Asking first avoids copying a large message for every retry.
    const auto events = [&] { return (*this)->get(zmq::sockopt::events); };
    if (m_FullSince && !(RetryInterrupted(events) & ZMQ_POLLOUT))
        return false;

    zmq::message_t frame(FrameSize(message));
    WriteFrame(message, frame.data());
    if (!RetryInterrupted([&] { return (*this)->send(frame, zmq::send_flags::none); })) {
        m_FullSince = SteadyClock::now();
        return false;
    }
    m_FullSince.reset();
    return true;
}

TimePoint SendSocket::NextRetry(TimePoint now) const
{
    const Duration stalled = now - m_FullSince.value_or(now);
    return now + std::clamp<Duration>(stalled / 4, 1ms, 100ms);
}

}
