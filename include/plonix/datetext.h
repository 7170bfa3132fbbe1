#pragma once

#include <optional>

#include <zelk/time.h>

namespace plonix {
using namespace zelk;

/// Reads a local date with the year first, such as "2027/01/31" or "2027-01-31 08:30:00.000". The time of
/// day is optional. Returns UTC, or nothing for any other string.
std::optional<Time> ReadDate(const String& text);

/// Reads any time that a user has written, as StringToTime does. Null in programs without wxWidgets,
/// which leave that to the master.
extern std::optional<Time> (*ReadWrittenTime)(const String& text);

}
