#pragma once

#include <optional>

#include <zelk/time.h>

namespace plonix {
using namespace zelk;

/// What a time of day without a date means: the next one, which can be tomorrow's, or today's.
enum class TimeOfDay { Next, Today };

/// Reads a number of milliseconds, or a local date, time of day or both as a user would type them.
/// Returns UTC, zero for "never" and the like, or nothing if the string cannot be read. That includes a
/// past day without a year, such as "Monday", if a time of day means the next one.
///
/// Thread-safe.
std::optional<Time> StringToTime(const String& text, TimeOfDay timeOfDay = TimeOfDay::Next);

}
