#include "net/hostlookup.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netdb.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <memory>

#include <zelk/calltrace.h>
#include <zelk/exception.h>
#include <zelk/format.h>
#include <zelk/ipaddress.h>
#include <zelk/log.h>
#include <zelk/networkinterface.h>
#include <zelk/platform.h>

namespace zelk {
namespace {

unsigned int AddressIn(const sockaddr* address)
{
    return reinterpret_cast<const sockaddr_in*>(address)->sin_addr.s_addr;
}

std::optional<unsigned int> Resolve(const String& name)
{
    addrinfo hints{};
    hints.ai_family = AF_INET;
    hints.ai_socktype = SOCK_STREAM;
    addrinfo* found = nullptr;
    if (getaddrinfo(name.c_str(), nullptr, &hints, &found) != 0)
        return {};

    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owner(found, freeaddrinfo);
    return AddressIn(found->ai_addr);
}

/// Returns false for virtual interfaces such as bridges and tunnels.
bool IsPhysical(const std::string& interface)
{
    std::error_code ignored;
    return std::filesystem::exists("/sys/class/net/" + interface + "/device", ignored);
}

struct NetworkInterface {
    std::string name;
    unsigned int flags;
    unsigned int address;
    unsigned int netmask;
};

/// Returns one entry for each IPv4 address of this machine.
vector<NetworkInterface> ListInterfaces()
{
    ifaddrs* all = nullptr;
    if (getifaddrs(&all) != 0)
        return {};

    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(all, freeifaddrs);
    vector<NetworkInterface> interfaces;
    for (const ifaddrs* item = all; item; item = item->ifa_next) {
        if (item->ifa_addr && item->ifa_addr->sa_family == AF_INET)
            interfaces.push_back({item->ifa_name, item->ifa_flags, AddressIn(item->ifa_addr),
                                  AddressIn(item->ifa_netmask)});
    }
    return interfaces;
}

/// Prefers a connected physical interface, then any connected interface, then loopback.
unsigned int InterfaceAddress()
{
    std::optional<unsigned int> fallback;
    for (const NetworkInterface& interface : ListInterfaces()) {
        if (!(interface.flags & IFF_RUNNING) || interface.flags & IFF_LOOPBACK)
            continue;
        if (IsPhysical(interface.name))
            return interface.address;
        if (!fallback)
            fallback = interface.address;
    }
    return fallback.value_or(htonl(INADDR_LOOPBACK));
}

bool CanBroadcast(const NetworkInterface& interface)
{
    // Subnets of one or two addresses have no broadcast address.
    return interface.flags & IFF_UP && interface.flags & (IFF_BROADCAST | IFF_LOOPBACK)
        && ntohl(~interface.netmask) > 1;
}

}

bool IsLoopback(unsigned int address)
{
    return (address & 0xFF) == 127;
}

bool IsThisMachine(const String& name)
{
    return (name %= k_Localhost) || (name %= Platform::GetLocalHostname())
        || (name %= Platform::GetComputerName());
}

std::optional<unsigned int> LookUpAddress(const String& name)
{
    _CallEntry here;

    if (IsThisMachine(name))
        return (name %= k_Localhost) ? htonl(INADDR_LOOPBACK) : InterfaceAddress();

    std::optional<unsigned int> address = Resolve(name);
    if (!address && !name.Contains("."))
        address = Resolve(name + ".local");

    // The fully qualified name often resolves to 127.0.1.1 as well.
    if (address && IsLoopback(*address) && (name.LeftFirst(".") %= Platform::GetComputerName()))
        return InterfaceAddress();
    return address;
}

String LookUpName(unsigned int address)
{
    _CallEntry here;

    sockaddr_in query{};
    query.sin_family = AF_INET;
    query.sin_addr.s_addr = address;
    char name[NI_MAXHOST];
    const int error = getnameinfo(reinterpret_cast<const sockaddr*>(&query), sizeof query, name,
                                  sizeof name, nullptr, 0, NI_NAMEREQD);
    if (error == 0)
        return name;

    const String reason =
        error == EAI_SYSTEM ? Exception::TranslateOSError(errno) : gai_strerror(error);
    const String text = DottedAddress(address);
    LogWarning(SFormat("HostName failed to determine host for '%s': error %d\n\t%s", text.c_str(),
                       error, reason.c_str()));
    return text;
}

bool IsOwnAddress(unsigned int address)
{
    return address == 0 || IsLoopback(address)
        || std::ranges::count(ListInterfaces(), address, &NetworkInterface::address) > 0;
}

vector<IPAddress> GetBroadcastAddresses()
{
    set<unsigned int> seen;
    vector<IPAddress> addresses;
    for (const NetworkInterface& interface : ListInterfaces()) {
        // The kernel accepts the highest address of a subnet even if none was configured.
        const unsigned int broadcast = interface.address | ~interface.netmask;
        if (CanBroadcast(interface) && seen.insert(broadcast).second)
            addresses.emplace_back(broadcast, /*hostToNetwork=*/false);
    }
    return addresses;
}

String GetInterfaceAddress(const String& name)
{
    for (const NetworkInterface& interface : ListInterfaces()) {
        if (name == interface.name)
            return DottedAddress(interface.address);
    }
    return {};
}

String DottedAddress(unsigned int address)
{
    return SFormat("%u.%u.%u.%u", address & 0xFF, address >> 8 & 0xFF, address >> 16 & 0xFF,
                   address >> 24);
}

}
