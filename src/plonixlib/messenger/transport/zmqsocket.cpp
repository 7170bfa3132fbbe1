#include "messenger/transport/zmqsocket.h"

#include <atomic>
#include <cstring>

#include <plonix/appqueries.h>
#include <zelk/format.h>
#include <zelk/guarded.h>
#include <zelk/log.h>
#include <zelk/platform.h>

namespace plonix {
namespace {

using ZmqContext = std::shared_ptr<zmq::context_t>;

constexpr int k_MaxSockets = 4095;
constexpr const char* k_LingerVariable = "PLONIX_ZMQ_LINGER";

struct SocketOption {
    int number;
    const char* variable;
    int standard;
};

constexpr SocketOption k_SocketOptions[] = {
    {ZMQ_LINGER, k_LingerVariable, 0},        {ZMQ_SNDTIMEO, "PLONIX_ZMQ_SNDTIMEO", 0},
    {ZMQ_RCVTIMEO, "PLONIX_ZMQ_RCVTIMEO", 0}, {ZMQ_CONNECT_TIMEOUT, "PLONIX_ZMQ_CONTIMEO", 4750},
    {ZMQ_IPV6, "PLONIX_ZMQ_IPV6", 1},
};

Guarded<ZmqContext>& ContextHolder()
{
    static auto& holder = *new Guarded<ZmqContext>;
    return holder;
}

int IoThreadCount()
{
    // The second thread shares the master's encryption work; further ones gain nothing.
    const bool master = AppQueries::Current().IsMasterComponentProcess();
    return master && Platform::GetCPUCount() > 2 ? 2 : 1;
}

ZmqContext AcquireContext()
{
    if (ZmqContext context = ContextHolder().Copy())
        return context;

    const auto created = std::make_shared<zmq::context_t>(IoThreadCount(), k_MaxSockets);
    LogDebug(SFormat("ZMQ Context  |  Max sockets: %d", created->get(zmq::ctxopt::max_sockets)));
    return ContextHolder().With([&](ZmqContext& held) { return held ? held : held = created; });
}

void Apply(zmq::socket_t& socket, const SocketOption& option)
{
    const String configured = Platform::GetEnv(option.variable);
    const int value = configured.Empty() ? option.standard : configured.Int();
    if (zmq_setsockopt(socket.handle(), option.number, &value, sizeof value) != 0)
        throw zmq::error_t();
}

/// Rounds up, so that a wait does not end just before its deadline.
std::chrono::milliseconds ToZmqTimeout(Duration duration)
{
    constexpr Duration k_Longest = std::chrono::hours(24);
    return std::chrono::ceil<std::chrono::milliseconds>(
        std::clamp(duration, Duration::zero(), k_Longest));
}

}

ZmqSocket::ZmqSocket(zmq::socket_type type)
    : m_Context(AcquireContext()),
      m_Socket(*m_Context, type)
{
    for (const SocketOption& option : k_SocketOptions)
        Apply(m_Socket, option);
    m_Socket.set(zmq::sockopt::maxmsgsize, k_MaxWireSize);
}

ZmqSocket::~ZmqSocket()
{
    m_Socket.close();
    if (!m_Events)
        return;

    // ZeroMQ blocks forever if it has an event to report and nobody is connected to receive it.
    try {
        while (ReadEvent(zmq::recv_flags::none) != ZMQ_EVENT_MONITOR_STOPPED) {}
    } catch (const zmq::error_t& e) {
        LogWarning(SFormat("Failed waiting for a socket to close: %s", e.what()));
    }
}

std::optional<zmq::message_t> ZmqSocket::Receive()
{
    zmq::message_t message;
    if (!RetryInterrupted([&] { return m_Socket.recv(message, zmq::recv_flags::dontwait); }))
        return std::nullopt;
    return message;
}

void ZmqSocket::Linger(Duration duration)
{
    if (Platform::GetEnv(k_LingerVariable).Empty())
        m_Socket.set(zmq::sockopt::linger, static_cast<int>(ToZmqTimeout(duration).count()));
}

void ZmqSocket::Monitor(int events)
{
    const std::string endpoint = UniqueInprocEndpoint();
    zmq::socket_t reader(*m_Context, zmq::socket_type::pair);
    reader.set(zmq::sockopt::rcvhwm, 0);
    reader.set(zmq::sockopt::linger, 0);
    RetryInterrupted([&] { reader.connect(endpoint); });

    if (zmq_socket_monitor(m_Socket.handle(), endpoint.c_str(), events | ZMQ_EVENT_MONITOR_STOPPED))
        throw zmq::error_t();
    m_Events = std::move(reader);
}

std::optional<int> ZmqSocket::NextEvent()
{
    return ReadEvent(zmq::recv_flags::dontwait);
}

std::optional<int> ZmqSocket::ReadEvent(zmq::recv_flags flags)
{
    // An event has two parts: its 16-bit number with a value, and the endpoint.
    zmq::message_t part;
    const auto receive = [&] { return m_Events.recv(part, flags); };
    if (!RetryInterrupted(receive))
        return std::nullopt;

    uint16_t event = 0;
    std::memcpy(&event, part.data(), sizeof event);
    while (part.more() && RetryInterrupted(receive)) {}
    return event;
}

ListenSocket::ListenSocket(const String& secretKey, int events) : ZmqSocket(zmq::socket_type::pull)
{
    // After a master's restart the whole farm connects at once.
    (*this)->set(zmq::sockopt::backlog, k_MaxSockets);
    (*this)->set(zmq::sockopt::curve_server, true);
    (*this)->set(zmq::sockopt::curve_secretkey, secretKey.c_str());
    Monitor(events);
}

void PollUntil(std::span<zmq::pollitem_t> items, TimePoint deadline)
{
    const TimePoint now = SteadyClock::now();
    const long timeout = ToZmqTimeout(std::max(deadline, now) - now).count();
    if (zmq_poll(items.data(), static_cast<int>(items.size()), timeout) < 0 && zmq_errno() != EINTR)
        throw zmq::error_t();
}

std::string UniqueInprocEndpoint()
{
    static std::atomic<uint64> count = 0;
    return "inproc://plonix-" + std::to_string(++count);
}

void ReleaseZmqContext()
{
    if (ContextHolder().Exchange(nullptr))
        LogDebug("ZMQ Context  |  Destroyed");
}

}
