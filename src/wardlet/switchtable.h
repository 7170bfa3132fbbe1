#pragma once

#include <span>

#include "wardletrequests.h"

namespace plonix {

/// Runs the handler of each switch among `words`, and skips the other words. Returns true if at
/// least one switch could be used.
[[nodiscard]] bool ParseCommandLine(std::span<const String> words, WardletRequests& requests);

String WardletUsage();

}
