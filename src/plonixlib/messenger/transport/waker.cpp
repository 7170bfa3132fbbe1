#include "messenger/transport/waker.h"

namespace plonix {

Waker::Listener::Listener(Waker& waker) : m_Waker(waker)
{
    const std::string endpoint = UniqueInprocEndpoint();
    auto sender = std::make_unique<ZmqSocket>(zmq::socket_type::pair);
    RetryInterrupted([&] { m_Socket->bind(endpoint); });
    RetryInterrupted([&] { (*sender)->connect(endpoint); });
    m_Waker.m_Socket.Exchange(std::move(sender));
}

Waker::Listener::~Listener()
{
    m_Waker.m_Socket.Exchange(nullptr);
}

void Waker::Listener::Reset()
{
    while (m_Socket.Receive()) {}
}

void Waker::Wake()
{
    // A send is only refused if wake-ups are already waiting.
    m_Socket.With([](const std::unique_ptr<ZmqSocket>& socket) {
        if (socket)
            RetryInterrupted([&] { (*socket)->send(zmq::message_t(), zmq::send_flags::dontwait); });
    });
}

}
