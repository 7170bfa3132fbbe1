#pragma once

#include <atomic>

#include <zelk/ipaddress.h>
#include <zelk/stream.h>

namespace zelk {

/// The exception that sockets throw. It also records the peer's address.
class SocketException : public TransportException {
public:
    SocketException(const IPPeer& peer, const String& module, const String& method, int error,
                    const String& message, LogLevel level = LogLevel::Error, int osError = 0);
    [[noreturn]] static void Throw(const IPPeer& peer, const String& module, const String& method,
                                   int error, const String& message,
                                   LogLevel level = LogLevel::Error, int osError = 0);

    const IPPeer& Peer() const { return m_Peer; }

    String DisplayAsString() const override;
    String DisplayAsHtml() const override;

private:
    IPPeer m_Peer;
};

/// The base class of IPv4 socket transports.
///
/// Sockets are not thread-safe, except that one thread may read from a connected TCP socket while
/// another writes to it.
class Socket : public Stream::Transport {
public:
    enum Type { k_Stream = 1, k_Datagram = 2 };

    explicit Socket(Type type = k_Stream);
    Socket(const IPPeer& peer, Type type);
    ~Socket() override;
    Socket(const Socket&) = delete;
    Socket& operator=(const Socket&) = delete;

    /// The remote end.
    IPPeer& Peer() { return m_Peer; }
    const IPPeer& Peer() const { return m_Peer; }
    /// The local end. A server that was created with port 0 finds its actual port here.
    const IPPeer& LocalPeer() const;

    /// Set the timeout of each Read or Write. On expiry the call throws a SocketException with the
    /// OS error ETIMEDOUT. By default there is no timeout.
    void SetReadLimit(Timeout limit) { m_ReadLimit = limit; }
    void SetWriteLimit(Timeout limit) { m_WriteLimit = limit; }
    Timeout ReadLimit() const { return m_ReadLimit; }
    int Descriptor() const { return m_Descriptor; }

    String GetName() const override { return m_Peer.PeerAsString(); }
    /// Connects to the peer.
    void BeginUsing() override;
    void CeaseUsing() override;
    int64 Seek(int64, Stream::SeekMode) override { return -1; }
    int Write(const unsigned char* buffer, int count) override;
    bool Poll(Timeout timeout) const override;
    bool Accept(Stream::Transport* server) override;
    bool IsUsable() const override { return m_Descriptor >= 0; }
    int64 Size() const override { return -1; }
    /// Closes the descriptor without shutting the connection down first.
    virtual void Abort();

protected:
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;
    /// Throws a SocketException for `peer` on behalf of a derived class.
    [[noreturn]] void RaiseFor(const IPPeer& peer, const char* module, const String& method,
                               int error, const String& message, int osError) const;

    virtual void Create();
    /// Binds to m_LocalPeer.
    void Bind();
    /// Closes the socket and throws an exception with the current `errno`.
    void FailToOpen(const char* message);
    /// Call this before a blocking read. Throws if no data arrives within the read limit.
    void EnforceReadLimit() const;

    int m_Descriptor = -1;
    IPPeer m_Peer;
    mutable IPPeer m_LocalPeer;

private:
    Type m_Type;
    // Atomic, because a server thread restores it while another thread may already be reading.
    std::atomic<Timeout> m_ReadLimit = Timeout::Infinite();
    Timeout m_WriteLimit = Timeout::Infinite();
};

/// A TCP connection. See Socket for thread safety.
class TCPSocket : public Socket {
public:
    TCPSocket() = default;
    explicit TCPSocket(const IPPeer& peer);

    /// Returns 0 if the peer has closed the connection.
    int Read(unsigned char* buffer, int count) override;
};

/// Listens on all local addresses. With port 0 the kernel chooses a port. Not thread-safe.
class TCPSocketServer : public TCPSocket {
public:
    explicit TCPSocketServer(unsigned short port = 0, bool hostToNetwork = true);

    void BeginUsing() override;

protected:
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;
};

/// Sends datagrams to its peer, which may be a broadcast address, and receives replies.
///
/// Not thread-safe.
class UDPSocket : public Socket {
public:
    UDPSocket();
    /// Broadcasts to 255.255.255.255.
    explicit UDPSocket(unsigned short port, bool hostToNetwork = true);
    UDPSocket(unsigned int address, unsigned short port, bool hostToNetwork);
    explicit UDPSocket(const String& peer);
    explicit UDPSocket(const IPPeer& peer);

    void BeginUsing() override;
    int Write(const unsigned char* buffer, int count) override;
    int WriteString(const String& text);

    /// Reads one datagram and makes its sender the peer. Throws if it is longer than `count`.
    int Read(unsigned char* buffer, int count) override;
    String ReadString(int maximum = 512);
    int Peek(unsigned char* buffer, int count);
    String PeekString();
    [[nodiscard]] bool WaitForReply(Timeout timeout) const { return Poll(timeout); }

protected:
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;
    /// Like Read, but truncates the datagram to `count` bytes and returns its full length.
    int Receive(unsigned char* buffer, int count);
};

/// Receives datagrams on a port and replies to them. Not thread-safe.
class UDPSocketListener : public UDPSocket {
public:
    explicit UDPSocketListener(unsigned short port = 0, bool hostToNetwork = true);

    void BeginUsing() override;

    /// Waits for one datagram; returns false on timeout. A datagram longer than `count` is
    /// truncated, so that a sender cannot cause an exception.
    [[nodiscard]] bool Listen(unsigned char* buffer, int count, Timeout timeout);
    /// Receives the datagram up to its first null byte, and at most 1024 bytes.
    [[nodiscard]] bool Listen(String& text, Timeout timeout);

    void SendTo(const IPPeer& peer, const unsigned char* buffer, int count);
    void SendTo(const IPPeer& peer, const String& text);
    /// Sends to the sender of the last datagram. A failure to send is logged, not thrown.
    void Reply(const unsigned char* buffer, int count);
    void Reply(const String& text);

protected:
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;
};

}
