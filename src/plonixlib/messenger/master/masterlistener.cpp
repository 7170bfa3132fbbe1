#include "messenger/master/masterlistener.h"

#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/ipaddress.h>
#include <zelk/log.h>
#include <zelk/platform.h>

namespace plonix {
namespace {

void WarnNotBound(const String& address, const char* reason)
{
    LogWarning("Unable to bind to interface " + address + ": " + reason);
}

set<String> AddressesToBind(const Paths& entries)
{
    // All interfaces cannot be bound together with one of them.
    if (std::ranges::any_of(entries, [](const Path& p) { return p.Dequote() == k_AnyAddress; }))
        return {k_AnyAddress};

    set<String> addresses;
    for (const Path& entry : entries) {
        try {
            addresses.insert(IPAddress(MasterAddress(entry, 0).host).AddressAsString());
        } catch (const Exception& e) {
            WarnNotBound(entry, e.what());
        }
    }
    return addresses;
}

}

MasterListener::MasterListener(const Paths& addresses, unsigned short port, const String& secretKey)
    : ListenSocket(secretKey)
{
    _CallEntry here;

    int bound = 0;
    for (const String& address : AddressesToBind(addresses))
        bound += TryBind(address, port);
    if (bound == 0)
        Exception::Throw("MasterMessenger", "Startup", Err::NotOpened,
                         SFormat("Could not listen on port %u of any interface", port));
}

bool MasterListener::TryBind(const String& address, unsigned short port)
{
    using namespace std::chrono_literals;

    const String endpoint = "tcp://" + address + SFormat(":%u", port);
    LogInfo("Listening at " + endpoint);

    // The previous master may still be closing its socket.
    const TimePoint deadline = SteadyClock::now() + 1s;
    while (true) {
        try {
            RetryInterrupted([&] { (*this)->bind(endpoint.c_str()); });
            return true;
        } catch (const zmq::error_t& e) {
            if (e.num() != EADDRINUSE || SteadyClock::now() >= deadline) {
                WarnNotBound(address, e.what());
                return false;
            }
        }
        Platform::Sleep(20ms);
    }
}

}
