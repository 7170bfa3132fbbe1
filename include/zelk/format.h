#pragma once

#include <cstdarg>

#include <zelk/string.h>

namespace zelk {

/// Like sprintf, but returns a String and ignores the locale.
[[gnu::format(printf, 1, 2)]] String SFormat(const char* format, ...);

/// Writes at most `size` bytes and omits the terminating zero if the output fills the buffer.
/// Returns the length of the untruncated output, or -1 if the format is invalid.
[[gnu::format(printf, 3, 0)]] int rvsnprintf(char* buffer, size_t size, const char* format,
                                             va_list args);

/// Replaces each unprintable byte with its signed value in brackets: "[9]", "[-23]".
String ForcePrintable(char c);
String ForcePrintable(const char* text);

}
