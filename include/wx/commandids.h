#pragma once

#include <zelk/string.h>

namespace plonix {
using namespace zelk;

/// Returns the menu ID of a command that is only known at run time, such as a product's. The same
/// arguments return the same ID until the program ends. The IDs start at 30000.
int GetCommandId(const String& menuKind, const String& command, const String& item = {});

} // namespace plonix
