#include <zelk/socket.h>

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <climits>
#include <utility>

#include <zelk/calltrace.h>
#include <zelk/log.h>

namespace zelk {

SocketException::SocketException(const IPPeer& peer, const String& module, const String& method,
                                 int error, const String& message, LogLevel level, int osError)
    : TransportException(module, method, error, message, level, osError),
      m_Peer(peer)
{
}

void SocketException::Throw(const IPPeer& peer, const String& module, const String& method,
                            int error, const String& message, LogLevel level, int osError)
{
    LogAndThrow(SocketException(peer, module, method, error, message, level, osError));
}

String SocketException::DisplayAsString() const
{
    return TextAbout(k_Peer, m_Peer.PeerAsString());
}

String SocketException::DisplayAsHtml() const
{
    return HtmlAbout(k_Peer, m_Peer.PeerAsString());
}

Socket::Socket(Type type) : m_Type(type) {}

Socket::Socket(const IPPeer& peer, Type type) : m_Peer(peer), m_Type(type) {}

Socket::~Socket()
{
    Socket::CeaseUsing();
}

const IPPeer& Socket::LocalPeer() const
{
    if (m_LocalPeer.Port() != 0 || m_Descriptor < 0)
        return m_LocalPeer;

    sockaddr address;
    socklen_t size = sizeof address;
    if (getsockname(m_Descriptor, &address, &size) != 0)
        RaiseException("LocalPeer", Err::CallFailed, "getsockname failed", k_LastOSError);
    m_LocalPeer.Set(address);
    return m_LocalPeer;
}

void Socket::BeginUsing()
{
    _CallEntry here;

    const unsigned int address = m_Peer.Address();
    if (address == IPAddress::k_None)
        RaiseException("BeginUsing", Err::NotOpened, "Address set to none", 0);
    if (address == 0)
        m_Peer.SetAddress(INADDR_LOOPBACK, true);

    Create();
    m_LocalPeer.Reset();
    sockaddr peer;
    m_Peer.ToSockAddr(&peer);
    if (connect(m_Descriptor, &peer, sizeof peer) != 0)
        FailToOpen("connect failed");
}

void Socket::FailToOpen(const char* message)
{
    const int error = errno;
    // IsUsable must return false after a failed open.
    CeaseUsing();
    RaiseException("BeginUsing", Err::NotOpened, message, error);
}

void Socket::CeaseUsing()
{
    if (m_Descriptor >= 0)
        shutdown(m_Descriptor, SHUT_RDWR);
    Abort();
}

void Socket::Abort()
{
    // The kernel delivers pending data in the background, so a stalled peer cannot block this call.
    if (m_Descriptor >= 0)
        close(std::exchange(m_Descriptor, -1));
}

void Socket::Create()
{
    CeaseUsing();
    const int type = m_Type == k_Stream ? SOCK_STREAM : SOCK_DGRAM;
    m_Descriptor = socket(AF_INET, type | SOCK_CLOEXEC, 0);
    if (m_Descriptor < 0)
        RaiseException("Create", Err::NotCreated, "Unable to create socket", k_LastOSError);

    // Without keepalives, connections to a peer that lost power would stay open forever. Accepted
    // sockets inherit the option.
    const int on = 1;
    setsockopt(m_Descriptor, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
}

void Socket::Bind()
{
    sockaddr address;
    m_LocalPeer.ToSockAddr(&address);
    if (bind(m_Descriptor, &address, sizeof address) != 0)
        FailToOpen("bind failed");
}

int Socket::Write(const unsigned char* buffer, int count)
{
    _CallEntry here;

    const auto deadline = std::chrono::steady_clock::now() + m_WriteLimit.Duration();
    const bool limited = !m_WriteLimit.IsInfinite();
    const int flags = limited ? MSG_NOSIGNAL | MSG_DONTWAIT : MSG_NOSIGNAL;

    int sent = 0;
    while (sent < count) {
        if (limited
            && !PollDescriptor(m_Descriptor, deadline - std::chrono::steady_clock::now(),
                               /*write=*/true))
            RaiseException("Write", Err::WriteFailed, "write failed", ETIMEDOUT);

        const ssize_t part = send(m_Descriptor, buffer + sent, count - sent, flags);
        if (part >= 0)
            sent += static_cast<int>(part);
        else if (errno != EINTR && errno != EAGAIN)
            RaiseException("Write", Err::WriteFailed, "write failed", k_LastOSError);
    }
    return sent;
}

void Socket::EnforceReadLimit() const
{
    const Timeout limit = m_ReadLimit;
    if (!limit.IsInfinite() && IsUsable() && !PollDescriptor(m_Descriptor, limit))
        RaiseException("Read", Err::ReadFailed, "recv failed", ETIMEDOUT);
}

bool Socket::Poll(Timeout timeout) const
{
    if (m_Descriptor < 0)
        RaiseException("Poll", Err::BadArgument, "Socket must be open to poll from it", 0);
    return PollDescriptor(m_Descriptor, timeout);
}

bool Socket::Accept(Stream::Transport* server)
{
    _CallEntry here;

    const auto* listener = dynamic_cast<const Socket*>(server);
    if (!listener || listener->m_Descriptor < 0)
        RaiseException("Accept", Err::BadArgument, "Cannot Accept from invalid socket", 0);

    CeaseUsing();
    sockaddr peer;
    socklen_t size = sizeof peer;
    const int accepted =
        TEMP_FAILURE_RETRY(accept4(listener->m_Descriptor, &peer, &size, SOCK_CLOEXEC));
    if (accepted < 0)
        RaiseException("Accept", Err::NotOpened, "accept failed", k_LastOSError);
    m_Descriptor = accepted;
    m_LocalPeer.Reset();
    m_Peer.Set(peer);
    return true;
}

void Socket::RaiseException(const String& method, int error, const String& message,
                            int osError) const
{
    RaiseFor(m_Peer, "Socket", method, error, message, osError);
}

void Socket::RaiseFor(const IPPeer& peer, const char* module, const String& method, int error,
                      const String& message, int osError) const
{
    SocketException::Throw(peer, module, method, error, message, ExceptionLevel(), osError);
}

TCPSocket::TCPSocket(const IPPeer& peer) : Socket(peer, k_Stream) {}

int TCPSocket::Read(unsigned char* buffer, int count)
{
    _CallEntry here;

    EnforceReadLimit();
    const ssize_t arrived = TEMP_FAILURE_RETRY(recv(m_Descriptor, buffer, count, 0));
    if (arrived < 0)
        RaiseException("Read", Err::ReadFailed, "recv failed", k_LastOSError);
    return static_cast<int>(arrived);
}

TCPSocketServer::TCPSocketServer(unsigned short port, bool hostToNetwork)
{
    m_LocalPeer = IPPeer(0u, port, hostToNetwork);
}

void TCPSocketServer::BeginUsing()
{
    _CallEntry here;

    Create();
    // Let a restarted server bind while its old connections are in TIME_WAIT.
    const int on = 1;
    if (setsockopt(m_Descriptor, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) != 0)
        FailToOpen("setsockopt to reuse local address failed");
    Bind();
    // The kernel clamps the backlog to its maximum.
    if (listen(m_Descriptor, INT_MAX) != 0)
        FailToOpen("listen failed");
    LogDebug("TCPSocketServer listening at " + LocalPeer().PeerAsString());
}

void TCPSocketServer::RaiseException(const String& method, int error, const String& message,
                                     int osError) const
{
    RaiseFor(m_LocalPeer, "TCPSocketServer", method, error, message, osError);
}

}
