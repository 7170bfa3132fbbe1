#include "net/hostlookup.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netdb.h>

#include <cerrno>
#include <filesystem>
#include <memory>

#include <zelk/calltrace.h>
#include <zelk/exception.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/platform.h>

namespace zelk {
namespace {

unsigned int AddressIn(const sockaddr* address)
{
    return reinterpret_cast<const sockaddr_in*>(address)->sin_addr.s_addr;
}

std::optional<unsigned int> AskForAddress(const String& name)
{
    addrinfo wanted{};
    wanted.ai_family = AF_INET;
    wanted.ai_socktype = SOCK_STREAM;
    addrinfo* found = nullptr;
    if (getaddrinfo(name.c_str(), nullptr, &wanted, &found) != 0)
        return {};

    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owner(found, freeaddrinfo);
    return AddressIn(found->ai_addr);
}

/// Whether there is hardware behind the interface, not a bridge or a tunnel.
bool IsReal(const char* interface)
{
    std::error_code ignored;
    return std::filesystem::exists(std::string("/sys/class/net/") + interface + "/device", ignored);
}

/// The first real interface that is connected, else any other, else loopback.
unsigned int InterfaceAddress()
{
    unsigned int address = htonl(INADDR_LOOPBACK);
    ifaddrs* all = nullptr;
    if (getifaddrs(&all) != 0)
        return address;

    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(all, freeifaddrs);
    for (const ifaddrs* item = all; item; item = item->ifa_next) {
        const bool connected = item->ifa_flags & IFF_RUNNING && !(item->ifa_flags & IFF_LOOPBACK);
        if (!connected || !item->ifa_addr || item->ifa_addr->sa_family != AF_INET)
            continue;
        if (IsReal(item->ifa_name))
            return AddressIn(item->ifa_addr);
        if (address == htonl(INADDR_LOOPBACK))
            address = AddressIn(item->ifa_addr);
    }
    return address;
}

constexpr const char* k_Loopback = "localhost";

}

bool IsThisMachine(const String& name)
{
    return (name %= k_Loopback) || (name %= Platform::GetLocalHostname())
        || (name %= Platform::GetComputerName());
}

std::optional<unsigned int> LookUpAddress(const String& name)
{
    _CallEntry here;

    if (IsThisMachine(name))
        return (name %= k_Loopback) ? htonl(INADDR_LOOPBACK) : InterfaceAddress();

    std::optional<unsigned int> address = AskForAddress(name);
    if (!address && !name.Contains("."))
        address = AskForAddress(name + ".local");

    // The system has 127.0.1.1 for the name with its domain, too.
    const bool isLoopback = address && (*address & 0xFF) == 127;
    if (isLoopback && (name.LeftFirst(".") %= Platform::GetComputerName()))
        return InterfaceAddress();
    return address;
}

String LookUpName(unsigned int address)
{
    _CallEntry here;

    sockaddr_in asked{};
    asked.sin_family = AF_INET;
    asked.sin_addr.s_addr = address;
    char name[NI_MAXHOST];
    const int error = getnameinfo(reinterpret_cast<const sockaddr*>(&asked), sizeof asked, name,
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

String DottedAddress(unsigned int address)
{
    return SFormat("%u.%u.%u.%u", address & 0xFF, address >> 8 & 0xFF, address >> 16 & 0xFF,
                   address >> 24);
}

}
