#pragma once

#include <memory>

#include <zelk/time.h>
#include <zelk/uid.h>

namespace plonix {

using namespace zelk;

class ClientConnectMsg;
class Message;

/// A connected program. Null where a message came from this master or from its primary.
using Client = std::shared_ptr<ClientConnectMsg>;

/// What the master's logic needs from the process that it runs in: the connections and the main
/// loop. The application implements it with the messengers; tests record the calls instead.
///
/// Thread-safe.
class Host {
public:
    enum class Audience { Everyone, AllButEngines };

    virtual ~Host() = default;

    /// Returns null unless the client is connected. An engine's client ID is its engine ID.
    virtual Client FindClient(const UID& id) const = 0;
    /// True once the client has been sent the products, and has sent anything after connecting.
    virtual bool IsClientAlive(const UID& id) const = 0;

    /// Packs the message and queues it, so it may be called under an object lock. The exception is
    /// the master's own pseudo-client, whose handlers run on this thread. Ignores a null client.
    virtual void SendTo(const Client& client, const std::shared_ptr<Message>& message) = 0;
    virtual void SendToAll(const std::shared_ptr<Message>& message, Audience audience) = 0;
    /// Only a mirror has a primary.
    virtual void SendToPrimary(const std::shared_ptr<Message>& message) = 0;

    void SendToClient(const UID& id, const std::shared_ptr<Message>& message)
    {
        SendTo(FindClient(id), message);
    }

    /// False once a stop or a farm-wide shutdown has been ordered.
    virtual bool IsRunning() const = 0;

    // Requests to the main loop. They return at once.

    virtual void RequestStop() = 0;
    virtual void RequestStopAfterLastClient() = 0;
    virtual void RequestResignation() = 0;
};

/// Returns the client's name, or `otherwise` for a null client.
String NameOf(const Client& client, const char* otherwise = "The Master");

/// Zero if there is no application object.
Time ProgramStartTime();

}
