#pragma once

#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <zelk/autohandle.h>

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

}
