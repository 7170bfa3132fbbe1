#include "messenger/transport/hostlookup.h"

#include <thread>

#include <zelk/exception.h>
#include <zelk/ipaddress.h>

namespace plonix {

HostLookup LookUpHost(const String& host)
{
    std::packaged_task lookUp([host]() -> std::optional<String> {
        try {
            return IPAddress(host).AddressAsString();
        } catch (const Exception&) {
            return std::nullopt;
        }
    });
    HostLookup address = lookUp.get_future();
    std::thread(std::move(lookUp)).detach();
    return address;
}

}
