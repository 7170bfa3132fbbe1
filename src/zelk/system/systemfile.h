#pragma once

#include <zelk/string.h>

namespace zelk {

/// The text of a file in /proc or /sys; empty when it can't be read.
String ReadSystemFile(const char* path);

/// What follows `name` on the line of `text` that begins with it, without blanks around it.
String FindSystemField(const String& text, const String& name);

}
