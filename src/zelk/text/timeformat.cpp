#include <zelk/time.h>

#include <cstring>
#include <limits>

#include <zelk/clocale.h>

namespace zelk {
namespace {

constexpr int64 k_Unlimited = std::numeric_limits<int64>::max();

/// A unit of FormatSpan. `length` is in milliseconds, and `inNext` units make the next larger one.
struct SpanUnit {
    char code;
    int64 length;
    int64 inNext;
    int width;
};

constexpr SpanUnit k_SpanUnits[] = {
    {'D', 86'400'000, k_Unlimited, 0},
    {'H', 3'600'000, k_Unlimited, 0},
    {'M', 60'000, k_Unlimited, 0},
    {'S', 1000, k_Unlimited, 0},
    {'X', 1, k_Unlimited, 0},
    {'d', 86'400'000, k_Unlimited, 2},
    {'h', 3'600'000, 24, 2},
    {'m', 60'000, 60, 2},
    {'s', 1000, 60, 2},
    {'x', 1, 1000, 3},
};

void AppendSpanCode(String& result, char code, int64 span, int width, char fill)
{
    for (const SpanUnit& unit : k_SpanUnits) {
        if (unit.code == code) {
            result.AppendSigned(span / unit.length % unit.inNext, width < 0 ? unit.width : width,
                                fill);
            return;
        }
    }
    result += code;
}

/// The units of FormatDuration, in the order of Time::DisplayUnits.
struct DurationUnit {
    const char* name;
    const char* shortName;
    int64 length;
    int64 inNext;
};

constexpr DurationUnit k_DurationUnits[] = {
    {"millisecond", "ms", 1, 1000},        {"second", "s", 1000, 60},
    {"minute", "m", 60'000, 60},           {"hour", "h", 3'600'000, 24},
    {"day", "d", 86'400'000, k_Unlimited},
};

const DurationUnit& FindDurationUnit(int displayUnit)
{
    return k_DurationUnits[displayUnit % Time::MillisecondsShort];
}

/// A numeric date field, which is formatted without strftime for speed. `digits` is 0 if the format
/// code is not such a field.
struct DateNumber {
    int value;
    int digits;
};

DateNumber FindDateNumber(char code, const tm& fields, int milliseconds)
{
    switch (code) {
    case 'Y': return {fields.tm_year + 1900, 4};
    case 'm': return {fields.tm_mon + 1, 2};
    case 'd': return {fields.tm_mday, 2};
    case 'H': return {fields.tm_hour, 2};
    case 'M': return {fields.tm_min, 2};
    case 'S': return {fields.tm_sec, 2};
    case 'F': return {milliseconds, 3};
    default: return {0, 0};
    }
}

}

String Time::Format(const String& format, bool toLocal, bool neverIfZero) const
{
    if (m_Value == k_Unlimited)
        return "Far in the future";
    if (m_Value == 0 && neverIfZero)
        return "Never";

    String result;
    result.Reserve(30);
    Time shown = toLocal ? ConvertToLocal() : *this;
    if (shown.m_Value < 0) {
        result += '-';
        shown = -shown;
    }

    tm fields = shown.Fields();
    const int milliseconds = shown.Millisecond();
    for (const char* next = format.c_str(); *next; next++) {
        if (*next != '%') {
            result += *next;
            continue;
        }

        const bool unpadded = next[1] == '#' || next[1] == '-';
        const char* code = next + 1 + unpadded;
        const DateNumber number = FindDateNumber(*code, fields, milliseconds);
        if (number.digits > 0) {
            result.AppendSigned(number.value, unpadded ? 0 : number.digits);
            next = code;
            continue;
        }

        code = next + 1 + std::strspn(next + 1, "#-_^0123456789EO");
        if (*code == 0)
            break;
        if (*code == 'z' || *code == 'Z')
            shown.ToTM(fields);
        String other(next, code - next + 1);
        other.ReplaceAny("#", "-");
        char text[128];
        result += String(text, strftime_l(text, sizeof text, other.c_str(), &fields, CLocale()));
        next = code;
    }
    return result;
}

String Time::FormatSpan(const String& format) const
{
    String result;
    Time span = *this;
    for (const char* next = format.c_str(); *next; next++) {
        if (*next != '%') {
            result += *next;
            continue;
        }
        if (span.m_Value < 0) {
            result += '-';
            span = -span;
        }

        bool zeros = false;
        int width = -1;
        for (next++; *next >= '0' && *next <= '9'; next++) {
            if (*next == '0')
                zeros = true;
            else
                width = *next - '0';
        }
        if (*next == 0)
            break;
        AppendSpanCode(result, *next, span.m_Value, width, zeros && width > 0 ? '0' : ' ');
    }
    return result;
}

String Time::FormatDuration(DisplayUnits from, DisplayUnits max, DisplayUnits lowest, bool space,
                            int width, char fill, Time limit) const
{
    const Time size = m_Value < 0 ? -*this : *this;
    if (limit < size)
        return "a lot";

    int largest = from;
    while (largest < max
           && size.m_Value / FindDurationUnit(largest).length >= FindDurationUnit(largest).inNext)
        largest++;
    const int smallest = largest - from + lowest;

    String result;
    for (int i = largest; i >= smallest; i--) {
        const DurationUnit& unit = FindDurationUnit(i);
        int64 amount = m_Value / unit.length;
        if (i < largest)
            amount = size.m_Value / unit.length % unit.inNext;
        else if (amount == 0 && from == lowest)
            amount = m_Value < 0 ? -1 : 1;
        else if (amount == 0 && m_Value < 0)
            result += '-';

        result.AppendSigned(amount, unit.length == 1 && width == 2 ? 3 : width, fill);
        if (space)
            result += ' ';
        const bool isShort = i >= MillisecondsShort;
        result += isShort ? unit.shortName : unit.name;
        if (!isShort && amount != 1)
            result += 's';
        if (i > smallest)
            result += ' ';
    }
    return result;
}

}
