#pragma once

#include <zelk/guarded.h>

#include "messenger/transport/zmqsocket.h"

namespace plonix {

/// Lets any thread interrupt another thread's PollUntil. Thread-safe.
class Waker {
public:
    /// The polling thread's end. At most one may exist per Waker.
    class Listener {
    public:
        explicit Listener(Waker& waker);
        ~Listener();

        zmq::pollitem_t PollItem() { return m_Socket.PollItem(); }
        /// Consumes the wake-ups received so far.
        void Reset();

    private:
        Waker& m_Waker;
        ZmqSocket m_Socket{zmq::socket_type::pair};
    };

    /// Does nothing without a Listener.
    void Wake();

private:
    Guarded<std::unique_ptr<ZmqSocket>> m_Socket;
};

}
