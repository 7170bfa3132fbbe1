#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>

#include <zelk/calltrace.h>
#include <zelk/log.h>
#include <zelk/socket.h>

namespace zelk {
namespace {

constexpr int k_ListenSize = 1024;
constexpr int k_PeekSize = 8192;
constexpr int k_DefaultSize = 512;

}

UDPSocket::UDPSocket() : Socket(k_Datagram) {}

UDPSocket::UDPSocket(unsigned short port, bool hostToNetwork)
    : UDPSocket(IPAddress::k_None, port, hostToNetwork)
{
}

UDPSocket::UDPSocket(unsigned int address, unsigned short port, bool hostToNetwork)
    : Socket(IPPeer(address, port, hostToNetwork), k_Datagram)
{
}

UDPSocket::UDPSocket(const String& peer) : Socket(IPPeer(peer), k_Datagram) {}

UDPSocket::UDPSocket(const IPPeer& peer) : Socket(peer, k_Datagram) {}

void UDPSocket::BeginUsing()
{
    Create();
    m_LocalPeer.Reset();
    const int on = 1;
    setsockopt(m_Descriptor, SOL_SOCKET, SO_BROADCAST, &on, sizeof on);
}

int UDPSocket::Write(const unsigned char* buffer, int count)
{
    _CallEntry here;

    if (m_Descriptor < 0)
        BeginUsing();
    if (count <= 0)
        return 0;

    sockaddr peer;
    m_Peer.ToSockAddr(&peer);
    if (TEMP_FAILURE_RETRY(sendto(m_Descriptor, buffer, count, MSG_NOSIGNAL, &peer, sizeof peer))
        < 0)
        RaiseException("Write", Err::WriteFailed, "sendto failed", k_LastOSError);
    return count;
}

int UDPSocket::WriteString(const String& text)
{
    return Write(reinterpret_cast<const unsigned char*>(text.c_str()), text.Length());
}

int UDPSocket::Read(unsigned char* buffer, int count)
{
    _CallEntry here;

    if (m_Descriptor < 0)
        RaiseException("Read", Err::WrongState, "Cannot Read until after Sending", 0);

    const int length = Receive(buffer, count);
    if (length > count)
        RaiseException("Read", Err::ReadFailed, "recvfrom failed", EMSGSIZE);
    return length;
}

int UDPSocket::Receive(unsigned char* buffer, int count)
{
    EnforceReadLimit();
    sockaddr sender;
    socklen_t size = sizeof sender;
    const ssize_t length =
        TEMP_FAILURE_RETRY(recvfrom(m_Descriptor, buffer, count, MSG_TRUNC, &sender, &size));
    if (length < 0)
        RaiseException("Read", Err::ReadFailed, "recvfrom failed", k_LastOSError);
    m_Peer.Set(sender);
    return static_cast<int>(length);
}

String UDPSocket::ReadString(int maximum)
{
    String text;
    char* buffer = text.GetBufferSetLength(maximum < 1 ? k_DefaultSize : maximum);
    text.GetBufferSetLength(Read(reinterpret_cast<unsigned char*>(buffer), text.Length()));
    return text;
}

int UDPSocket::Peek(unsigned char* buffer, int count)
{
    _CallEntry here;

    if (m_Descriptor < 0)
        RaiseException("Peek", Err::WrongState, "Cannot Peek until after Sending", 0);
    EnforceReadLimit();
    const ssize_t length = TEMP_FAILURE_RETRY(recv(m_Descriptor, buffer, count, MSG_PEEK));
    if (length < 0)
        RaiseException("Peek", Err::ReadFailed, "recv failed", k_LastOSError);
    return static_cast<int>(length);
}

String UDPSocket::PeekString()
{
    unsigned char buffer[k_PeekSize];
    const int length = Peek(buffer, sizeof buffer);
    return String(reinterpret_cast<const char*>(buffer), length);
}

void UDPSocket::RaiseException(const String& method, int error, const String& message,
                               int osError) const
{
    RaiseFor(m_Peer, "UDPSocket", method, error, message, osError);
}

UDPSocketListener::UDPSocketListener(unsigned short port, bool hostToNetwork)
{
    m_LocalPeer = IPPeer(0u, port, hostToNetwork);
}

void UDPSocketListener::BeginUsing()
{
    _CallEntry here;

    // SO_REUSEADDR is not set, so that a second listener on this port fails.
    Create();
    Bind();
    LogDebug("UDPSocketServer listening at " + LocalPeer().PeerAsString());
}

bool UDPSocketListener::Listen(unsigned char* buffer, int count, Timeout timeout)
{
    _CallEntry here;

    if (m_Descriptor < 0)
        BeginUsing();
    if (!Poll(timeout))
        return false;
    Receive(buffer, count);
    return true;
}

bool UDPSocketListener::Listen(String& text, Timeout timeout)
{
    // The extra byte guarantees a null terminator.
    char buffer[k_ListenSize + 1]{};
    if (!Listen(reinterpret_cast<unsigned char*>(buffer), k_ListenSize, timeout))
        return false;
    text = buffer;
    return true;
}

void UDPSocketListener::SendTo(const IPPeer& peer, const unsigned char* buffer, int count)
{
    if (peer.Address() == IPAddress::k_None)
        RaiseException("SendTo", Err::BadArgument, "Cannot send datagram to noone", 0);
    m_Peer = peer;
    Write(buffer, count);
}

void UDPSocketListener::SendTo(const IPPeer& peer, const String& text)
{
    SendTo(peer, reinterpret_cast<const unsigned char*>(text.c_str()), text.Length());
}

void UDPSocketListener::Reply(const unsigned char* buffer, int count)
{
    try {
        SendTo(m_Peer, buffer, count);
    } catch (const SocketException& e) {
        // An untrusted peer can send from port 0 or from an unroutable address.
        if (e.Error() != Err::WriteFailed)
            throw;
    }
}

void UDPSocketListener::Reply(const String& text)
{
    Reply(reinterpret_cast<const unsigned char*>(text.c_str()), text.Length());
}

void UDPSocketListener::RaiseException(const String& method, int error, const String& message,
                                       int osError) const
{
    RaiseFor(m_LocalPeer, "UDPSocketListener", method, error, message, osError);
}

}
