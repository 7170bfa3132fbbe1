#include <zelk/format.h>

#include <cstdio>
#include <cstring>

#include <zelk/clocale.h>

namespace zelk {
namespace {

/// Calls vsnprintf in the "C" locale, so that the decimal separator is always a point.
int FormatInto(char* buffer, size_t size, const char* format, va_list args)
{
    const CLocaleScope scope;
    return vsnprintf(buffer, size, format, args);
}

}

String SFormat(const char* format, ...)
{
    char buffer[192];
    va_list args;
    va_start(args, format);
    const int length = FormatInto(buffer, sizeof buffer, format, args);
    va_end(args);

    if (length < 0)
        return format;
    if (length < static_cast<int>(sizeof buffer))
        return String(buffer, length);

    String text;
    va_start(args, format);
    FormatInto(text.GetBufferSetLength(length), length + 1, format, args);
    va_end(args);
    return text;
}

int rvsnprintf(char* buffer, size_t size, const char* format, va_list args)
{
    va_list again;
    va_copy(again, args);
    const int length = FormatInto(buffer, size, format, args);
    if (length >= 0 && static_cast<size_t>(length) >= size) {
        // vsnprintf used the last byte for a terminating zero, but callers expect data there.
        String text;
        FormatInto(text.GetBufferSetLength(length), length + 1, format, again);
        std::memcpy(buffer, text.c_str(), size);
    }
    va_end(again);
    return length;
}

String ForcePrintable(char c)
{
    if (c >= ' ' && c <= '~')
        return String(c, 1);
    return String("[").AppendSigned(static_cast<signed char>(c)) + ']';
}

String ForcePrintable(const char* text)
{
    String result;
    for (; *text; text++)
        result += ForcePrintable(*text);
    return result;
}

}
