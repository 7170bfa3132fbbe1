#pragma once

#include <optional>

#include <zelk/time.h>

namespace plonix {
using namespace zelk;

/// Reads a number of milliseconds, or a local date, time of day or both as a user would type them.
/// A time of day that has passed means tomorrow. Returns UTC, zero for "never" and the like, or
/// nothing if the string cannot be read.
///
/// Thread-safe.
std::optional<Time> StringToTime(const String& text);

}
