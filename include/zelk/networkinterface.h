#pragma once

#include <zelk/string.h>

namespace zelk {

/// Returns the IPv4 address of a network interface of this machine, such as "eth0". Returns an empty
/// string if there is no such interface, or if it has no address.
[[nodiscard]] String GetInterfaceAddress(const String& name);

}
