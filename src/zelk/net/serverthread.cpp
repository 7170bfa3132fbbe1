#include <zelk/serverthread.h>

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <zelk/calltrace.h>
#include <zelk/log.h>
#include <zelk/platform.h>

namespace zelk {
namespace {

constexpr float k_PauseAfterFailure = 0.25f;
/// How long a new client may stay silent, before its first byte and between reads.
constexpr int k_MaxSilenceSeconds = 5;

}

TransportServerThread::TransportServerThread(const char* name, float pollTime)
    : Thread(name ? name : "ServerThread"),
      m_PollTime(pollTime)
{
}

TransportServerThread::~TransportServerThread()
{
    CloseAll();
}

bool TransportServerThread::Startup()
{
    _CallEntry here;

    if (!m_Server)
        TransportException::Throw(Name(), "Startup", Err::WrongState,
                                  "Cannot start a server thread without a server Transport",
                                  LogLevel::FatalError);
    try {
        m_Server->BeginUsing();
        return true;
    } catch (const Exception&) {
        return false;
    }
}

bool TransportServerThread::Execute()
{
    _CallEntry here;

    const Client client = NewClient();
    if (m_Server->Serve(client.get(), m_PollTime))
        Admit(client);
    return true;
}

void TransportServerThread::Admit(const Client& client)
{
    try {
        if (AcceptWithReadLimit(client))
            OnConnectionAccepted(client);
        else
            OnConnectionRejected(client);
    } catch (const std::exception& e) {
        // One misbehaving client must not affect the others.
        LogWarning("Dropped the connection to " + client->GetName() + ": " + e.what());
        CloseClient(client);
        client->CeaseUsing();
    }
}

/// There is no overall limit, because AcceptConnection may transfer a whole file.
bool TransportServerThread::AcceptWithReadLimit(const Client& client)
{
    auto* socket = dynamic_cast<Socket*>(client.get());
    if (!socket)
        return AcceptConnection(client);

    const Timeout previous = socket->ReadLimit();
    socket->SetReadLimit(k_MaxSilenceSeconds);
    const bool accepted = AcceptConnection(client);
    socket->SetReadLimit(previous);
    return accepted;
}

bool TransportServerThread::OnException(const Exception*)
{
    // Keep listening. If we ran out of descriptors, the backlog is served once some are free.
    Platform::Sleep(k_PauseAfterFailure);
    return true;
}

void TransportServerThread::Cleanup()
{
    _CallEntry here;

    CloseAll();
    if (m_Server)
        m_Server->CeaseUsing();
}

void TransportServerThread::OnConnectionAccepted(const Client& client)
{
    CommonMutex<>::Hold hold(m_Lock);
    m_Clients.insert(client);
}

void TransportServerThread::OnConnectionRejected(const Client& client)
{
    client->CeaseUsing();
}

void TransportServerThread::CloseClient(const Client& client)
{
    CommonMutex<>::Hold hold(m_Lock);
    m_Clients.erase(client);
}

void TransportServerThread::CloseAll()
{
    set<Client> closing;
    CommonMutex<>::Hold hold(m_Lock);
    closing.swap(m_Clients);
    hold.Unlock();
}

vector<TransportServerThread::Client> TransportServerThread::Clients() const
{
    CommonMutex<>::Hold hold(m_Lock);
    return {m_Clients.begin(), m_Clients.end()};
}

TCPServerThread::TCPServerThread(const char* name, unsigned short port, bool hostToNetwork)
    : TransportServerThread(name),
      TCPSocketServer(port, hostToNetwork)
{
    m_Server = this;
}

void TCPServerThread::BeginUsing()
{
    TCPSocketServer::BeginUsing();
    // The kernel holds back silent clients. It rounds the time up to its retransmission intervals.
    setsockopt(Descriptor(), IPPROTO_TCP, TCP_DEFER_ACCEPT, &k_MaxSilenceSeconds,
               sizeof k_MaxSilenceSeconds);
}

TransportServerThread::Client TCPServerThread::NewClient()
{
    return std::make_shared<TCPSocket>();
}

}
