#pragma once

#include <plonix/paths.h>

#include "messenger/client/connectionstate.h"
#include "messenger/client/inbox.h"
#include "messenger/client/outbox.h"
#include "messenger/transport/waker.h"

namespace plonix {

/// The parts of the client messenger that outlive a connection. Thread-safe.
struct ClientState {
    /// Updates the connection for a message from the master. The first MasterInfoMsg triggers
    /// MessengerConnectedEvt. Returns false for a keep-alive, which the program does not get.
    [[nodiscard]] bool Observe(const MessagePtr& message);
    /// Discards all unsent and unread messages.
    void PurgeQueues();

    const KeyPair keys = GenerateKeyPair();
    Waker waker;
    ConnectionState connection;
    Inbox inbox;
    Outbox outbox{[this] { waker.Wake(); }};

    std::atomic<unsigned short> lastPort = 0;
    std::atomic<bool> listening = false;
    /// Those reported since the last connection.
    Guarded<set<String>> connectionProblems;
    /// How long masters have accepted messages, but nobody has connected to this program.
    std::atomic<Duration> unansweredTime = Duration::zero();
    /// What the searches of a master also ask: the one that it has last joined, or resigned for.
    Guarded<Paths> alsoAsked;
    /// A master has accepted there, but the search still waits for another address.
    std::atomic<bool> hasFallback = false;
    /// The last stop was requested because the machine is going to sleep.
    std::atomic<bool> goingToSleep = false;
    /// When the master last closed its connection to a session that could still reach it.
    std::atomic<TimePoint> givenUp = TimePoint::min();
};

}
