#pragma once

#include <dlfcn.h>
#include <netdb.h>
#include <zelk/trigger.h>

#include <atomic>
#include <string_view>

namespace test {

/// Names that begin with this are looked up by a name server that does not answer until it is told to.
/// It resolves them to the address that follows, if any.
inline constexpr std::string_view k_SlowName = "slow-";

struct SlowNameServer {
    zelk::Trigger answer{/*autoReset=*/false};
    std::atomic<int> questions = 0;
    std::atomic<bool> knowsNames = true;
};

/// Never destroyed, because lookups can wait for it until the end.
inline SlowNameServer& s_NameServer = *new SlowNameServer;

}

/// Replaces the function of the C library in the programs that include this file.
extern "C" [[gnu::used]] inline int getaddrinfo(const char* name, const char* service,
                                                const addrinfo* hints, addrinfo** found)
{
    static const auto resolver =
        reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
    if (!std::string_view(name).starts_with(test::k_SlowName))
        return resolver(name, service, hints, found);

    ++test::s_NameServer.questions;
    test::s_NameServer.answer.Wait();
    if (!test::s_NameServer.knowsNames)
        return EAI_NONAME;
    return resolver(name + test::k_SlowName.size(), service, hints, found);
}
