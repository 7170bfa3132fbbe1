#pragma once

#include <optional>

#include <zelk/string.h>

namespace zelk {

/// The process-wide cache of host names and addresses, filled by lookups and by peers. Addresses
/// are in network byte order. Thread-safe.
namespace NameCache {

std::optional<String> FindName(unsigned int address);
std::optional<unsigned int> FindAddress(const String& name);
/// Returns whether the address of `name` was saved as a guess.
bool IsGuess(const String& name);

/// Ignores loopback, wildcard and broadcast addresses. Does nothing before program startup or after
/// cleanup.
void Save(unsigned int address, const String& name, bool isGuess = false);

}

}
