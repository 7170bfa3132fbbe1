#pragma once

#include <picojson.h>

#include <zelk/string.h>

namespace plonix {

using namespace zelk;

/// Parses the first JSON value of an untrusted string, up to its first NUL byte. Returns an error
/// message, which is empty on success. Excessive nesting is a syntax error, and a number beyond
/// the range of `double` reads as null.
[[nodiscard]] String ParseJSON(const String& text, picojson::value& result);

}
