#pragma once

#include <zelk/ipaddress.h>
#include <zelk/stream.h>

namespace zelk {

/// What sockets throw: also tells the other end.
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

/// The transport over an IPv4 socket.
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
    /// This end; a server that let the system choose finds its port here.
    const IPPeer& LocalPeer() const;

    /// How long a write may take before it fails; negative (as at first): without limit.
    void SetWriteLimit(float seconds) { m_WriteLimit = seconds; }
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
    /// Closes at once.
    virtual void Abort();

protected:
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;
    /// Throws the exception of a derived class, about `peer`.
    [[noreturn]] void RaiseFor(const IPPeer& peer, const char* module, const String& method,
                               int error, const String& message, int osError) const;

    virtual void Create();
    /// Binds to m_LocalPeer.
    void Bind();
    /// Closes what didn't open, and throws with the last system error.
    void FailToOpen(const char* message);

    int m_Descriptor = -1;
    IPPeer m_Peer;
    mutable IPPeer m_LocalPeer;
    float m_WriteLimit = -1;

private:
    Type m_Type;
};

class TCPSocket : public Socket {
public:
    TCPSocket() = default;
    explicit TCPSocket(const IPPeer& peer);

    /// 0 when the other side has closed.
    int Read(unsigned char* buffer, int count) override;
};

/// Listens on every address of the machine. Port 0 lets the system choose.
class TCPSocketServer : public TCPSocket {
public:
    explicit TCPSocketServer(unsigned short port = 0, bool hostToNetwork = true);

    void BeginUsing() override;

protected:
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;
};

/// Sends datagrams to its peer and reads the answers; broadcasts are allowed.
class UDPSocket : public Socket {
public:
    UDPSocket();
    /// Sends to every machine of the network.
    explicit UDPSocket(unsigned short port, bool hostToNetwork = true);
    UDPSocket(unsigned int address, unsigned short port, bool hostToNetwork);
    explicit UDPSocket(const String& peer);
    explicit UDPSocket(const IPPeer& peer);

    void BeginUsing() override;
    int Write(const unsigned char* buffer, int count) override;
    int WriteString(const String& text);

    /// One datagram; its sender becomes the peer. One that is longer than `count` fails.
    int Read(unsigned char* buffer, int count) override;
    String ReadString(int maximum = 512);
    int Peek(unsigned char* buffer, int count);
    String PeekString();
    bool WaitForReply(Timeout timeout) const { return Poll(timeout); }

protected:
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;
    /// One datagram, cut to `count`; its sender becomes the peer. Returns its whole length.
    int Receive(unsigned char* buffer, int count);
};

/// Receives datagrams on a port and answers them.
class UDPSocketListener : public UDPSocket {
public:
    explicit UDPSocketListener(unsigned short port = 0, bool hostToNetwork = true);

    void BeginUsing() override;

    /// Waits for one datagram; false when none came in time. One that is longer than `count` is cut:
    /// no sender can make this fail.
    bool Listen(unsigned char* buffer, int count, Timeout timeout);
    /// The text up to the datagram's first zero byte, 1024 bytes at most.
    bool Listen(String& text, Timeout timeout);

    void SendTo(const IPPeer& peer, const unsigned char* buffer, int count);
    void SendTo(const IPPeer& peer, const String& text);
    /// To the sender of the last datagram. One that can't be reached only leaves a line in the log.
    void Reply(const unsigned char* buffer, int count);
    void Reply(const String& text);

protected:
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;
};

}
