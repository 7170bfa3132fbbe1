#pragma once

#include <optional>

#include <zelk/guarded.h>

#include "base/host.h"

namespace plonix {

/// Passes the clients' messages to a handler while this master is the primary, and keeps them while
/// it loads its data. Each client's messages stay in order.
///
/// Thread-safe. Holds no lock while the handler runs.
class MessageIntake {
public:
    /// Must not throw.
    using Handler = std::function<void(const std::shared_ptr<Message>&, const Client&)>;

    /// The intake starts closed.
    explicit MessageIntake(Handler handler) : m_Handler(std::move(handler)) {}

    /// Handles the message on this thread, keeps it, or drops it if the intake is closed.
    void Receive(const std::shared_ptr<Message>& message, const Client& client);

    /// Keeps the messages from now on.
    void Hold();
    /// Handles the kept messages on the task pool, and later ones as they arrive.
    void Open();
    /// Drops kept and later messages, and waits for the handlers that are running.
    void Close();

private:
    enum class Mode { Closed, Holding, Open };

    struct Received {
        std::shared_ptr<Message> message;
        Client client;
    };

    struct State {
        Mode mode = Mode::Closed;
        /// A client stays listed until its last kept message has been handled.
        map<UID, deque<Received>> kept;
        int runningHandlers = 0;
    };

    /// Returns true if the caller must call Handle.
    bool Admit(const Received& received);
    /// The same for the result, if there is one.
    std::optional<Received> TakeKept(const UID& client);
    void Handle(const Received& received);

    const Handler m_Handler;
    Guarded<State> m_State;
    std::condition_variable m_Idle;
};

}
