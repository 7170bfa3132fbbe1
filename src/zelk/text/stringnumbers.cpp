#include <zelk/string.h>

#include <algorithm>
#include <charconv>
#include <climits>
#include <cstdlib>
#include <cstring>

#include <zelk/clocale.h>

namespace zelk {
namespace {

template <class Number>
void AppendNumber(std::string& text, Number value, int width, char fill, int base = 10)
{
    char digits[24];
    const int length = std::to_chars(digits, std::end(digits), value, base).ptr - digits;
    if (width > length)
        text.append(width - length, fill);
    text.append(digits, length);
}

}

String& String::operator=(double number)
{
    char digits[32];
    char* end = std::to_chars(digits, std::end(digits), number, std::chars_format::general, 6).ptr;
    m_Text.assign(digits, end);
    return *this;
}

String& String::operator=(float number)
{
    return *this = static_cast<double>(number);
}

int String::Int(int base) const
{
    return static_cast<int>(
        std::clamp<long long>(std::strtoll(c_str(), nullptr, base), INT_MIN, INT_MAX));
}

unsigned int String::Uint(int base) const
{
    const long long value = std::strtoll(c_str(), nullptr, base);
    if (value > UINT_MAX || value < -static_cast<long long>(UINT_MAX))
        return UINT_MAX;
    return static_cast<unsigned int>(value);
}

int64 String::Int64() const
{
    return std::strtoll(c_str(), nullptr, 10);
}

uint64 String::Uint64() const
{
    const char* text = c_str();
    text += std::strspn(text, " \t\n\v\f\r");

    int base = 10;
    if (*text == '0') {
        const bool hexadecimal = LowerCase(text[1]) == 'x';
        base = hexadecimal ? 16 : 8;
        text += hexadecimal ? 2 : 1;
    }

    // The digits 8 and 9 are accepted in octal numbers, with their usual values.
    const int limit = std::max(base, 10);
    uint64 value = 0;
    for (int digit; (digit = HexDigit(*text)) >= 0 && digit < limit; text++)
        value = value * base + digit;
    return value;
}

double String::Float64() const
{
    return strtod_l(c_str(), nullptr, CLocale());
}

float String::Float32() const
{
    return static_cast<float>(Float64());
}

bool String::Bool() const
{
    for (const char* word : {k_On, k_Yes, k_True}) {
        if (*this %= word)
            return true;
    }
    return Uint64() != 0;
}

String& String::AppendSigned(int64 value, int width, char fill, int, bool)
{
    AppendNumber(m_Text, value, width, fill);
    return *this;
}

String& String::AppendUnsigned(uint64 value, int width, char fill, int, bool)
{
    AppendNumber(m_Text, value, width, fill);
    return *this;
}

String& String::AppendHex(uint64 value, int width, bool prefix, bool upper)
{
    if (prefix)
        m_Text += "0x";
    String digits;
    AppendNumber(digits, value, width, '0', 16);
    *this += upper ? digits.MakeUpper() : digits;
    return *this;
}

}
