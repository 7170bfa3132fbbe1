#pragma once

#include <chrono>
#include <optional>

#include <zelk/process.h>

namespace zelk {

/// Waits until the child exits, and returns what it has written to its error pipe. Returns nothing
/// if it is still running after `limit`.
[[nodiscard]] std::optional<String> ReadErrorsUntilExit(Process& process,
                                                        std::chrono::seconds limit);

}
