#pragma once

#include <zelk/string.h>

namespace plonix {

using namespace zelk;

/// Returns `text` as a JSON string, quotes included. Quotes, both slashes and control characters
/// are escaped; bytes above 0x7F pass through unchanged.
String QuoteJSON(std::string_view text);

}
