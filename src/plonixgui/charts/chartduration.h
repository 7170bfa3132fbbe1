#pragma once

#include <zelk/time.h>

namespace plonix {
using namespace zelk;

// These use the largest unit that the duration reaches and the next smaller one.

/// "1 minute 5 seconds"
String FormatDuration(Time duration);
/// "05 s 300 ms"
String FormatShortDuration(double milliseconds);

}
