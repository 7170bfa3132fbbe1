#pragma once

#include <chrono>
#include <memory>

#include <zelk/signal.h>
#include <zelk/string.h>
#include <zelk/uid.h>

namespace plonix {
using namespace zelk;

class ClientConnectMsg;
class Message;

/// The primary master's side of the transport: accepts clients, receives from and sends to them.
///
/// Received messages trigger MessageReceivedEvt on the task pool, in a task keyed by the client's ID,
/// so each client's messages are handled one at a time and in order. A client is represented by its
/// ClientConnectMsg, which is also its first message. A lost client is reported with a
/// ClientDisconnectMsg at every check until ClientSentDisconnect removes it.
///
/// Thread-safe.
class MasterMessenger {
public:
    using Client = std::shared_ptr<ClientConnectMsg>;
    using ClientSignal = Signal1<const Client&, ThreadPolicy::LocalThreaded>;

    enum SendToAllType { AllClients, NoEngines };

    MasterMessenger() = delete;

    /// Emitted once per connection, on the thread that closes it.
    static ClientSignal& ClientClosed();

    /// Returns at once. The messenger's thread stops the client messenger, binds the master port and
    /// triggers PrimaryMasterStartupEvt. When it ends, also after a failed start, it triggers
    /// PrimaryMasterCleanupEvt. Throws outside the master program.
    static void Start();
    /// Lets the received messages be handled, tells all clients to disconnect and waits for the
    /// messenger's thread. Message handlers should not call it: it would wait for them until a
    /// timeout of two seconds.
    static void Stop();
    static bool IsRunning();

    /// The host name that clients connect to.
    static String ConnectString();

    /// Packs the message and queues it for the client. Does not block and calls no handler, unless
    /// the client is the master itself: then the handlers run on this thread. Ignores a null client.
    /// Throws if the message cannot be packed or is too large.
    static void SendTo(const Client& client, const std::shared_ptr<Message>& message);
    static void SendToAll(const std::shared_ptr<Message>& message, SendToAllType type = AllClients);

    /// Returns null for an unknown ID. The master's own ID creates the "Local Master" pseudo-client,
    /// which counts as connected until the next check for lost clients reports it.
    static Client Find(const UID& id);
    /// The connected clients among `ids`, ordered by ID.
    static vector<Client> Find(const set<UID>& ids);
    /// All connected clients, without the master's own pseudo-client.
    static vector<Client> GetAll();
    static uint64 ClientCount();
    /// True once the client's ClientConnectMsg has been handled and it has sent anything else.
    static bool IsClientAlive(const UID& id);
    /// True if engines of other machines are connected that had connected by then. The engine of this
    /// machine does not count: during a network failure, it can reach no other master.
    static bool HasWorkers(std::chrono::steady_clock::time_point connected);

    /// Ignores programs that connect from now on, until the next start.
    static void StopAdmitting();

    /// Closes the connection and discards its queue. A newer connection with the same ID stays.
    static void ClientSentDisconnect(const Client& client);
};

}
