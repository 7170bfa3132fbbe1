#pragma once

#include <optional>

#include <zelk/string.h>

namespace zelk {

// Addresses are IPv4, in network byte order. Lookups use the resolver and can block for seconds.

inline constexpr const char* k_Localhost = "localhost";

/// Returns whether the address belongs to the loopback interface of every machine, as 127.0.1.1 does.
bool IsLoopback(unsigned int address);

/// Returns whether `name` is "localhost" or this machine's host name.
bool IsThisMachine(const String& name);

/// Resolves a host name. This machine's own name maps to the address of a network interface,
/// because the resolver often returns 127.0.1.1, which other machines cannot use.
std::optional<unsigned int> LookUpAddress(const String& name);

/// Does a reverse lookup. On failure, logs a warning and returns the dotted-decimal address.
String LookUpName(unsigned int address);

String DottedAddress(unsigned int address);

}
