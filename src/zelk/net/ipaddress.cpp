#include <zelk/ipaddress.h>

#include <arpa/inet.h>

#include <algorithm>
#include <cstring>
#include <future>
#include <thread>
#include <utility>

#include <zelk/exception.h>
#include <zelk/guarded.h>
#include <zelk/platform.h>

#include "net/hostlookup.h"
#include "net/namecache.h"

namespace zelk {

namespace {

using Answer = std::shared_future<std::optional<unsigned int>>;

bool IsOfAnotherHost(unsigned int sender)
{
    return sender != IPAddress::k_None && !IsOwnAddress(sender);
}

/// Looks up a peer's name on a thread of its own, because a dead name server delays the answer by
/// many seconds. The answer is cached even if nobody waits for it any more, or `fallback` if the
/// resolver does not know the name or takes another host for this machine.
Answer AskResolver(const String& name, unsigned int fallback)
{
    static auto& s_Questions = *new Guarded<map<String, Answer>>;

    const auto questions = s_Questions.Lock();
    std::erase_if(*questions, [](const auto& question) {
        return question.second.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    });
    if (const auto pending = questions->find(name); pending != questions->end())
        return pending->second;

    std::packaged_task lookUp([=] {
        std::optional<unsigned int> address = LookUpAddress(name);
        // On a copied machine, "/etc/hosts" still has 127.0.1.1 for the name of the original.
        if (address && IsOwnAddress(*address) && IsOfAnotherHost(fallback))
            address.reset();
        NameCache::Save(address.value_or(fallback), name, /*isGuess=*/!address);
        return address;
    });
    const Answer answer = lookUp.get_future();
    std::thread(std::move(lookUp)).detach();
    return questions->emplace(name, answer).first->second;
}

}

IPAddress::IPAddress(unsigned int address, bool hostToNetwork)
{
    SetAddress(address, hostToNetwork);
}

IPAddress::IPAddress(const String& text)
{
    SetAddress(text);
}

IPAddress& IPAddress::operator=(unsigned int address)
{
    SetAddress(address, false);
    m_HostName.Clear();
    return *this;
}

IPAddress& IPAddress::operator=(const String& text)
{
    SetAddress(text);
    return *this;
}

void IPAddress::SetAddress(unsigned int address, bool hostToNetwork)
{
    m_Address = hostToNetwork ? htonl(address) : address;
    m_Set = m_AddressKnown = true;
    m_HostName = address == 0 ? Platform::GetLocalHostname()
                              : NameCache::FindName(m_Address).value_or(String::Null);
}

void IPAddress::SetAddress(const String& text)
{
    const String name = text.Empty() ? Platform::GetLocalHostname() : text;
    Reset();
    m_Set = true;
    m_HostName = name;
    m_AddressKnown = FindKnownAddress();
}

/// Parses the name as a numeric address or finds it in the cache. Never uses the resolver.
bool IPAddress::FindKnownAddress() const
{
    if (inet_pton(AF_INET, m_HostName.c_str(), &m_Address) == 1)
        return true;
    // Peers can add cache entries, so the cache is not trusted for this machine's own names.
    const auto known =
        IsThisMachine(m_HostName) ? std::nullopt : NameCache::FindAddress(m_HostName);
    m_Address = known.value_or(k_None);
    return known.has_value();
}

unsigned int IPAddress::Address(bool hostOrder) const
{
    if (m_Set && !m_AddressKnown)
        LookUp();
    return hostOrder ? ntohl(m_Address) : m_Address;
}

void IPAddress::LookUp() const
{
    // A failed lookup is not repeated.
    m_AddressKnown = true;
    if (FindKnownAddress())
        return;

    // A peer that has only a port refers to this machine.
    const String& name = m_HostName.Empty() ? Platform::GetLocalHostname() : m_HostName;
    const auto found = LookUpAddress(name);
    if (!found)
        Exception::Throw("IPAddress", "Address", Err::CallFailed, "Lookup failed for " + name);
    m_Address = *found;
    NameCache::Save(m_Address, name);
}

const String& IPAddress::HostName() const
{
    if (m_AddressKnown && m_HostName.Empty())
        m_HostName = FindName();
    return m_HostName;
}

String IPAddress::FindName() const
{
    if (const auto known = NameCache::FindName(m_Address))
        return *known;
    if (m_Address == 0)
        return Platform::GetComputerName();
    if (m_Address == k_None)
        return "Broadcast";

    const String name = LookUpName(m_Address);
    NameCache::Save(m_Address, name);
    return name;
}

String IPAddress::AddressAsString() const
{
    return DottedAddress(Address());
}

void IPAddress::Reset()
{
    m_Address = k_None;
    m_HostName.Clear();
    m_Set = m_AddressKnown = false;
}

bool IPAddress::operator==(const IPAddress& other) const
{
    if (m_Set != other.m_Set)
        return false;
    if (!m_HostName.Empty() && !other.m_HostName.Empty())
        return m_HostName %= other.m_HostName;
    return m_AddressKnown == other.m_AddressKnown && m_Address == other.m_Address;
}

unsigned char IPAddress::operator[](int i) const
{
    return Address() >> 8 * std::clamp(i, 0, 3) & 0xFF;
}

unsigned int IPAddress::ReadNumeric(const String& text)
{
    unsigned int address = 0;
    return inet_pton(AF_INET, text.RightLast(":").c_str(), &address) == 1 ? address : k_None;
}

void IPAddress::Remember(unsigned int address, const String& name)
{
    if (!NameCache::FindAddress(name))
        NameCache::Save(address, name);
}

std::optional<IPAddress> IPAddress::OfPeer(const String& name, unsigned int sender,
                                           std::chrono::steady_clock::time_point deadline)
{
    IPAddress peer(name);
    if (ReadNumeric(name) != k_None)
        return peer;
    if (IsThisMachine(name)) {
        // Host names are not unique, and other machines may not reach this one by the address that its
        // name leads to. The new address must not keep the name.
        const bool isLocalhost = name %= k_Localhost;
        if (isLocalhost ? IsOfAnotherHost(sender) : sender != k_None && !IsLoopback(sender))
            peer = sender;
        return peer;
    }
    if (peer.m_AddressKnown && (peer.m_Address == sender || sender == k_None)) {
        // The resolver may know the name by now, with an address other than that of a router.
        if (NameCache::IsGuess(name))
            AskResolver(name, peer.m_Address);
        return peer;
    }

    // The host may have a new address, or somebody else has stated its name. An outdated address would
    // lock out a host that the resolver does not know.
    const Answer answer = AskResolver(name, sender);
    if (answer.wait_until(deadline) == std::future_status::ready)
        peer.m_Address = answer.get().value_or(sender);
    else if (!peer.m_AddressKnown)
        peer.m_Address = sender;
    if (peer.m_Address == k_None)
        return {};
    peer.m_AddressKnown = true;
    return peer;
}

IPPeer::IPPeer(const IPAddress& address, unsigned short port, bool hostToNetwork)
    : IPAddress(address)
{
    SetPort(port, hostToNetwork);
    m_Set = address.IsValidAddress();
}

IPPeer::IPPeer(unsigned int address, unsigned short port, bool hostToNetwork)
    : IPAddress(address, hostToNetwork)
{
    SetPort(port, hostToNetwork);
}

IPPeer::IPPeer(const char* host, unsigned short port, bool hostToNetwork) : IPAddress(String(host))
{
    SetPort(port, hostToNetwork);
}

IPPeer::IPPeer(const String& text)
{
    Set(text);
}

IPPeer::IPPeer(const sockaddr& address)
{
    Set(address);
}

IPPeer& IPPeer::operator=(const String& text)
{
    Set(text);
    return *this;
}

IPPeer& IPPeer::operator=(const sockaddr& address)
{
    Set(address);
    return *this;
}

void IPPeer::Set(const String& text)
{
    if (text.Empty()) {
        Reset();
        return;
    }
    const int colon = text.Find(':');
    if (colon < 0) {
        SetAddress(text);
        return;
    }
    const auto port = static_cast<unsigned short>(text.Mid(colon + 1).Uint());
    SetAddress(text.Left(colon));
    SetPort(port);
}

void IPPeer::Set(const sockaddr& address)
{
    sockaddr_in in;
    std::memcpy(&in, &address, sizeof in);
    SetAddress(in.sin_addr.s_addr, false);
    SetPort(in.sin_port, false);
}

unsigned short IPPeer::Port(bool hostOrder) const
{
    return hostOrder ? ntohs(m_Port) : m_Port;
}

void IPPeer::SetPort(unsigned short port, bool hostToNetwork)
{
    m_Port = hostToNetwork ? htons(port) : port;
    m_Set = true;
}

const sockaddr* IPPeer::ToSockAddr(sockaddr* out) const
{
    sockaddr_in in{};
    in.sin_family = AF_INET;
    in.sin_port = m_Port;
    in.sin_addr.s_addr = Address();
    std::memcpy(out, &in, sizeof in);
    return out;
}

String IPPeer::PeerAsString() const
{
    if (!m_Set)
        return "Invalid Peer";

    String text = m_HostName.Empty() && m_Address != 0 ? DottedAddress(m_Address) : HostName();
    text += ':';
    return text.AppendUnsigned(Port());
}

void IPPeer::Reset()
{
    IPAddress::Reset();
    m_Port = 0;
}

bool IPPeer::operator==(const IPPeer& other) const
{
    if (m_Port != other.m_Port || m_Set != other.m_Set)
        return false;
    if (HasAddress() && other.HasAddress())
        return m_Address == other.m_Address;
    return m_HostName %= other.m_HostName;
}

bool IPPeer::operator<(const IPPeer& other) const
{
    return std::pair(Address(), m_Port) < std::pair(other.Address(), other.m_Port);
}

}
