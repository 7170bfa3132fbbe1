#include "messenger/master/connector.h"

#include <plonix/clientmessages.h>
#include <zelk/platform.h>

#include "messages/clientidentity.h"

namespace plonix {
namespace {

constexpr const char* k_ConnectTaskName = "Connector";

/// Returns null if the request is valid.
const char* WhyInvalid(const ClientConnectMsg& client)
{
    if (!client.ID())
        return "its ID is null";
    if (client.ID() == OwnClientID())
        return "its ID is the Master's own";
    if (!IsValidKey(client.m_PublicKey))
        return "its key is invalid";
    return nullptr;
}

bool TryResolveListenAddress(ClientConnectMsg& client, unsigned int sender, TimePoint deadline)
{
    const String host = client.m_ListenAddress.RightLast("/").LeftLast(":");
    LogDebug("... trying to resolve: " + host);
    const std::optional<IPAddress> found = IPAddress::OfPeer(host, sender, deadline);
    if (!found)
        return false;

    client.m_Address = *found;
    const String address = client.AddressAsString();
    LogDebug("... will use address " + address);
    client.m_ListenAddress = "tcp://" + address + ":" + client.m_ListenAddress.RightLast(":");
    return true;
}

void ResolveAndAdmit(ClientHub& hub, const ClientHub::Client& client, unsigned int sender,
                     TimePoint received)
{
    _CallEntry here;
    constexpr int k_Lookups = 4;
    // Counted from the request, so that many clients that connect at once do not wait in turn.
    const auto deadline = [=](int lookups) { return received + std::chrono::seconds(lookups); };

    LogDebug("Starting connect process for client " + client->Name());
    for (int lookups = 1; !TryResolveListenAddress(*client, sender, deadline(lookups)); ++lookups) {
        if (lookups == k_Lookups)
            return LogWarning("Connection failed: " + client->DisplayAsString());
        LogDebug("Connector lookup failed, will try again shortly");
        Platform::Sleep(std::chrono::milliseconds(250));
    }

    // The client's first requests have the same key, so they wait until it has been welcomed.
    ThreadPool::Enqueue([=, &hub] { hub.Admit(client, received); }, k_ConnectTaskName,
                        client->ID());
}

}

void QueueConnect(ClientHub& hub, const ClientHub::Client& client, unsigned int sender,
                  TimePoint received)
{
    if (const char* reason = WhyInvalid(*client))
        return LogWarning("Ignoring connect from " + client->LogName() + " because " + reason);

    // Throttled, so that slow lookups never occupy the whole pool.
    const UID task(/*generate=*/true);
    LogDebug("Queuing connect to client: {" + task.ToString() + "}  " + client->Name());
    ThreadPool::ThrottleQueue([=, &hub] { ResolveAndAdmit(hub, client, sender, received); },
                              k_ConnectTaskName, task);
}

}
