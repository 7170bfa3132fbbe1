#pragma once

#include <zelk/time.h>

namespace plonix {
using namespace zelk;

/// Reads a number of milliseconds, or a local date, time of day or both as a user would type them.
/// A time of day that has passed means tomorrow. Returns UTC, or zero if the string is none of these.
///
/// Thread-safe.
Time StringToTime(const String& text);

}
