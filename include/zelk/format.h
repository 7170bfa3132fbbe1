#pragma once

#include <cstdarg>

#include <zelk/string.h>

namespace zelk {

/// The formatted text, as printf would print it.
[[gnu::format(printf, 1, 2)]] String SFormat(const char* format, ...);

/// Formats into at most `size` bytes, without a terminating zero when the text fills them.
/// Returns the length that the whole text needs, -1 for a format that can't be used.
[[gnu::format(printf, 3, 0)]] int rvsnprintf(char* buffer, size_t size, const char* format,
                                             va_list args);

/// Shows a byte that can't be printed as its signed value in brackets: "[9]", "[-23]".
String ForcePrintable(char c);
String ForcePrintable(const char* text);

}
