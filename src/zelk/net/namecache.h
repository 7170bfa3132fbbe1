#pragma once

#include <optional>

#include <zelk/string.h>

namespace zelk {

/// The names and addresses that this process has looked up or been told. Addresses are in network
/// byte order.
namespace NameCache {

std::optional<String> FindName(unsigned int address);
std::optional<unsigned int> FindAddress(const String& name);

/// Keeps nothing that leads back to the asking machine, and nothing before the program has started
/// or after it ended.
void Save(unsigned int address, const String& name);

}

}
