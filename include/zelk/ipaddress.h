#pragma once

#include <chrono>
#include <optional>

#include <zelk/string.h>

struct sockaddr;

namespace zelk {

/// An IPv4 address and its host name. Either one may be set; the other is resolved on first use,
/// which can block for seconds, and is then cached for the whole process.
///
/// Numeric addresses are in network byte order unless a parameter says otherwise.
///
/// Not thread-safe, not even for concurrent const calls, because these resolve lazily.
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
    /// Address 0 means this machine.
    void SetAddress(unsigned int address, bool hostToNetwork);
    /// Accepts a host name or a dotted-decimal address. An empty string means this machine.
    void SetAddress(const String& text);

    /// Throws an Exception if the name cannot be resolved; later calls then return k_None.
    unsigned int Address(bool hostOrder = false) const;
    /// Returns the dotted-decimal form if the address has no name.
    const String& HostName() const;
    String AddressAsString() const;
    /// Returns whether an address or a name has been set. Does not resolve it.
    bool IsValidAddress() const { return m_Set; }
    virtual void Reset();

    // Compares names if both are known, because one machine can have several addresses.
    bool operator==(const IPAddress& other) const;
    bool operator==(unsigned int address) const { return Address() == address; }
    bool operator<(const IPAddress& other) const { return Address() < other.Address(); }
    /// Returns one octet; `i` is clamped to the range 0 to 3.
    unsigned char operator[](int i) const;

    /// Reads a dotted-decimal address, also as a socket for IPv6 reports it, such as "::ffff:10.0.0.1".
    /// Returns k_None for any other string, and never looks it up.
    static unsigned int ReadNumeric(const String& text);
    /// Adds an entry to the name cache, unless the name is already cached.
    static void Remember(unsigned int address, const String& name);
    /// Returns the address of a host that states its name and connects from `sender`, or from k_None
    /// if that is unknown. A cached address that differs is looked up again. If the resolver does not
    /// know the name, or takes another host for this machine, returns `sender`, and caches it until the
    /// resolver knows the name. For this machine's host name, returns `sender` unless that is a loopback
    /// address.
    ///
    /// If the resolver does not answer by `deadline`, returns the cached address, or `sender` if there
    /// is none. A later answer only changes the cache. Returns nothing if no address is known at all.
    static std::optional<IPAddress> OfPeer(const String& name, unsigned int sender,
                                           std::chrono::steady_clock::time_point deadline);

protected:
    friend class InStream;
    friend class OutStream;

    bool HasAddress() const { return m_AddressKnown && m_Address != k_None; }

    mutable unsigned int m_Address = k_None;
    mutable String m_HostName;
    bool m_Set = false;
    mutable bool m_AddressKnown = false;

private:
    bool FindKnownAddress() const;
    void LookUp() const;
    String FindName() const;
};

/// An IPv4 address and a port. Not thread-safe; see IPAddress.
class IPPeer : public IPAddress {
public:
    IPPeer() = default;
    IPPeer(const IPAddress& address, unsigned short port, bool hostToNetwork = true);
    IPPeer(unsigned int address, unsigned short port, bool hostToNetwork);
    IPPeer(const char* host, unsigned short port, bool hostToNetwork = true);
    /// Parses "host:port". An empty string gives an invalid peer.
    explicit IPPeer(const String& text);
    explicit IPPeer(const sockaddr& address);
    IPPeer& operator=(const String& text);
    IPPeer& operator=(const sockaddr& address);

    void Set(const IPPeer& other) { *this = other; }
    void Set(const String& text);
    void Set(const sockaddr& address);

    unsigned short Port(bool hostOrder = true) const;
    void SetPort(unsigned short port, bool hostToNetwork = true);

    /// Resolves the address if necessary. Returns `out`.
    const sockaddr* ToSockAddr(sockaddr* out) const;
    /// Returns "host:port" without a DNS lookup, for use in logs.
    String PeerAsString() const;
    void Reset() override;

    /// Compares the ports, and then the addresses if both are known, otherwise the names.
    bool operator==(const IPPeer& other) const;
    bool operator<(const IPPeer& other) const;

private:
    unsigned short m_Port = 0;
};

/// Returns whether a packet from this address was sent by this machine. 0 means this machine.
[[nodiscard]] bool IsOwnAddress(unsigned int address);

/// Returns the broadcast address of each IPv4 interface that is up, without duplicates. That of the
/// loopback interface, 127.255.255.255, is included. Unlike 255.255.255.255, these addresses are
/// reachable without a default route.
[[nodiscard]] vector<IPAddress> GetBroadcastAddresses();

/// Clears the process-wide name cache.
void _RFlushNameCache();

}
