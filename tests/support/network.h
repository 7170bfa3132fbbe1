#pragma once

#include <net/if.h>
#include <net/route.h>
#include <netinet/in.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <zelk/autohandle.h>
#include <zelk/socket.h>

#include <cstring>

namespace test {

/// Moves the calling thread, and the threads that it starts, into a new network that has only the
/// loopback interface. Returns false without the permission to do so.
inline bool EnterPrivateNetwork()
{
    if (unshare(CLONE_NEWNET) != 0)
        return false;
    ifreq loopback{};
    std::strcpy(loopback.ifr_name, "lo");
    loopback.ifr_flags = IFF_UP;
    const zelk::_AutoHandle control(socket(AF_INET, SOCK_DGRAM, 0));
    return ioctl(control.Get(), SIOCSIFFLAGS, &loopback) == 0;
}

/// Sends and receives datagrams at an address of its own.
class OtherMachine : public zelk::UDPSocketListener {
public:
    explicit OtherMachine(const char* address) { m_LocalPeer = zelk::IPPeer(address, 0); }
};

/// Gives a private network a default route. Broadcasts through it come from 10.0.0.1, not 127.0.0.1.
/// Other addresses that begin with 10 can be those of other machines.
inline bool AddDefaultRoute()
{
    const auto ipv4 = [](uint32_t address) {
        sockaddr_in in{};
        in.sin_family = AF_INET;
        in.sin_addr.s_addr = htonl(address);
        sockaddr generic;
        std::memcpy(&generic, &in, sizeof generic);
        return generic;
    };
    ifreq second{};
    std::strcpy(second.ifr_name, "lo:1");
    second.ifr_addr = ipv4(0x0A000001);
    rtentry route{};
    char loopback[] = "lo";
    route.rt_dev = loopback;
    route.rt_dst = route.rt_genmask = ipv4(0);
    route.rt_flags = RTF_UP;
    const zelk::_AutoHandle control(socket(AF_INET, SOCK_DGRAM, 0));
    return ioctl(control.Get(), SIOCSIFADDR, &second) == 0
        && ioctl(control.Get(), SIOCADDRT, &route) == 0;
}

}
