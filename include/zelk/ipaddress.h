#pragma once

#include <zelk/string.h>

struct sockaddr;

namespace zelk {

/// An IPv4 address and its host name. Either may be given; the other is looked up when it is first
/// asked for, which may take seconds, and remembered for the whole process.
///
/// Numbers are in network byte order unless a parameter says otherwise.
class IPAddress {
public:
    static constexpr unsigned int k_None = 0xFFFFFFFF;

    IPAddress() = default;
    IPAddress(unsigned int address, bool hostToNetwork);
    explicit IPAddress(const String& text);
    virtual ~IPAddress() = default;
    IPAddress(const IPAddress&) = default;
    IPAddress& operator=(const IPAddress&) = default;
    IPAddress& operator=(unsigned int address);
    IPAddress& operator=(const String& text);

    void SetAddress(const IPAddress& other) { *this = other; }
    /// 0 means this machine.
    void SetAddress(unsigned int address, bool hostToNetwork);
    /// A name or dotted numbers; an empty text means this machine.
    void SetAddress(const String& text);

    /// Throws an Exception when the name can't be resolved; k_None from then on.
    unsigned int Address(bool hostOrder = false) const;
    /// Dotted numbers when the address has no name.
    const String& HostName() const;
    String AddressAsString() const;
    /// An address or a name was given.
    bool IsValidAddress() const { return m_Set; }
    virtual void Reset();

    // Names are compared where both are known, not numbers: one machine may have several addresses.
    bool operator==(const IPAddress& other) const;
    bool operator==(unsigned int address) const { return Address() == address; }
    bool operator<(const IPAddress& other) const { return Address() < other.Address(); }
    /// A number of the dotted form; `i` is clamped to 0 to 3.
    unsigned char operator[](int i) const;

    /// Records an address for a name that the process doesn't know yet.
    static void Remember(unsigned int address, const String& name);

protected:
    friend class InStream;
    friend class OutStream;

    bool HasNumber() const { return m_AddressKnown && m_Address != k_None; }

    mutable unsigned int m_Address = k_None;
    mutable String m_HostName;
    bool m_Set = false;
    mutable bool m_AddressKnown = false;

private:
    bool FindKnownAddress() const;
    void LookUp() const;
    String FindName() const;
};

/// An address with a port.
class IPPeer : public IPAddress {
public:
    IPPeer() = default;
    IPPeer(const IPAddress& address, unsigned short port, bool hostToNetwork = true);
    IPPeer(unsigned int address, unsigned short port, bool hostToNetwork);
    IPPeer(const char* host, unsigned short port, bool hostToNetwork = true);
    /// "host:port"; an empty text gives no peer.
    explicit IPPeer(const String& text);
    explicit IPPeer(const sockaddr& address);
    IPPeer& operator=(const String& text);
    IPPeer& operator=(const sockaddr& address);

    void Set(const IPPeer& other) { *this = other; }
    void Set(const String& text);
    void Set(const sockaddr& address);

    unsigned short Port(bool hostOrder = true) const;
    void SetPort(unsigned short port, bool hostToNetwork = true);

    /// Looks the address up when needed. Returns `out`.
    const sockaddr* ToSockAddr(sockaddr* out) const;
    /// For logs: looks nothing up.
    String PeerAsString() const;
    void Reset() override;

    /// The same port and, when both are known, the same address; else the same name.
    bool operator==(const IPPeer& other) const;
    bool operator<(const IPPeer& other) const;

private:
    unsigned short m_Port = 0;
};

/// Returns the broadcast address of each IPv4 interface that is up, without duplicates. That of the
/// loopback interface, 127.255.255.255, is included. Unlike 255.255.255.255, these addresses are
/// reachable without a default route.
[[nodiscard]] vector<IPAddress> GetBroadcastAddresses();

/// Forgets all names and addresses that were looked up.
void _RFlushNameCache();

}
