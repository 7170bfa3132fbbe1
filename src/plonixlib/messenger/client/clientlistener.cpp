#include "messenger/client/clientlistener.h"

#include <plonix/appqueries.h>
#include <plonix/clientmessages.h>
#include <plonix/keys.h>
#include <zelk/application.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/optionsfile.h>
#include <zelk/platform.h>

#include "messages/clientidentity.h"

namespace plonix {
namespace {

String AnnouncedHost(const String& clientInterface)
{
    const String host =
        clientInterface == k_AnyAddress ? Platform::GetLocalHostname() : clientInterface;
    const bool resolve = Platform::GetEnv("PLONIX_CLIENT_PRERESOLVE").Bool();
    return resolve ? IPAddress(host).AddressAsString() : host;
}

std::shared_ptr<ClientConnectMsg> DescribeThisProgram()
{
    const auto handle = CreateMessage<ClientConnectMsg>();
    handle->m_ID = OwnClientID();
    handle->m_ClientType = OwnClientType();
    handle->m_Host = Application::GetMachineName();
    handle->m_User = Platform::GetCurrentUserName();
    handle->m_Name = AppQueries::Current().GetClientName();
    if (const Application* application = Application::GetApplication())
        handle->m_Started = application->StartTime();
    return handle;
}

}

ClientListener::ClientListener(const ConnectionSettings& settings, const KeyPair& keys,
                               unsigned short preferredPort)
    : ListenSocket(keys.secretKey, ZMQ_EVENT_ACCEPTED | ZMQ_EVENT_DISCONNECTED),
      m_Handle(DescribeThisProgram())
{
    LogDebug("Creating listening socket");
    const String clientInterface = settings.ClientInterface(AppQueries::GetOptions());
    const String address = clientInterface == k_AnyAddress
        ? clientInterface
        : IPAddress(clientInterface).AddressAsString();
    if (const unsigned short configured = settings.ClientPort(AppQueries::GetOptions()))
        Bind(address, configured);
    else
        BindPreferably(address, preferredPort);

    m_Handle->m_ListenAddress = "tcp://" + AnnouncedHost(clientInterface) + SFormat(":%u", m_Port);
    m_Handle->m_Name += settings.nameSuffix;
    m_Handle->m_PublicKey = keys.publicKey;
    LogInfo("Listening at " + m_Handle->m_ListenAddress);
    LogDebug("Created ClientHandle: " + m_Handle->DisplayAsString());
}

void ClientListener::ReadPeerEvents()
{
    // If the master has replaced its connection, only the last event shows that.
    while (const std::optional<int> event = NextEvent())
        m_Peers = m_Peers.value_or(0) + (event == ZMQ_EVENT_ACCEPTED ? 1 : -1);
}

void ClientListener::Bind(const String& address, unsigned short port)
{
    const String endpoint = "tcp://" + address + (port != 0 ? SFormat(":%u", port) : ":*");
    LogDebug("Binding to: " + endpoint);
    RetryInterrupted([&] { (*this)->bind(endpoint.c_str()); });
    m_Port = String((*this)->get(zmq::sockopt::last_endpoint)).RightLast(":").Uint();
}

void ClientListener::BindPreferably(const String& address, unsigned short port)
{
    try {
        Bind(address, port);
    } catch (const zmq::error_t& e) {
        if (e.num() != EADDRINUSE)
            throw;
        Bind(address, 0);
    }
}

}
