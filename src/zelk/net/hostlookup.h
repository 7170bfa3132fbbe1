#pragma once

#include <optional>

#include <zelk/string.h>

namespace zelk {

// Addresses are IPv4 in network byte order. The look-ups ask the system, which may take seconds.

/// Whether it is one of this machine's own names.
bool IsThisMachine(const String& name);

/// This machine's own name gets the address of a real interface: the system often has 127.0.1.1
/// for it, which is of no use to others.
std::optional<unsigned int> LookUpAddress(const String& name);

/// The dotted numbers, and a warning in the log, when the address has no name.
String LookUpName(unsigned int address);

String DottedAddress(unsigned int address);

}
