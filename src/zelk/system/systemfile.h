#pragma once

#include <zelk/string.h>

namespace zelk {

/// Returns the contents of a file, such as one in /proc, or an empty string if it cannot be read.
String ReadSystemFile(const char* path);

/// Finds the line that starts with `name` and returns the rest of it, trimmed.
String FindSystemField(const String& text, const String& name);

}
