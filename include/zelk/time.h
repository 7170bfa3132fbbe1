#pragma once

#include <algorithm>
#include <chrono>
#include <compare>
#include <concepts>
#include <ctime>
#include <limits>

#include <zelk/string.h>

namespace zelk {

inline constexpr const char* k_DefaultDateTime = "%Y/%m/%d %H:%M:%S.%F";
inline constexpr const char* k_DateTimeNoMS = "%Y/%m/%d %H:%M:%S";
inline constexpr const char* k_DateTimeNicer = "%I:%M %p, %d-%b-%Y";
inline constexpr const char* k_LongDate = "%#d %B, %Y";
inline constexpr const char* k_ShortDate = "%d-%b-%y";
inline constexpr const char* k_DefaultTime = "%H:%M:%S";
inline constexpr const char* k_DefaultSpan = "%03d:%h:%m:%s.%x";
inline constexpr const char* k_SpanHMS = "%03H:%m:%s";
inline constexpr const char* k_SpanAsSeconds = "%S.%x";

/// A point in time or a duration, in milliseconds. Points in time count from 0001-01-01 00:00 in
/// the proleptic Gregorian calendar and are UTC unless converted. 0 means "never" and the largest
/// value "far in the future".
///
/// A std::chrono duration converts implicitly: `Time::CurrentTime() + 5s`. Numbers need an explicit
/// conversion, in which an integer is milliseconds and a floating-point value seconds.
///
/// The offset records the clock correction that was applied to a time from another machine. Copies
/// keep it, arithmetic resets it and comparisons ignore it.
///
/// Not thread-safe.
class Time {
public:
    enum DisplayUnits {
        Milliseconds,
        Seconds,
        Minutes,
        Hours,
        Days,
        MillisecondsShort,
        SecondsShort,
        MinutesShort,
        HoursShort,
        DaysShort
    };

    constexpr Time() = default;
    template <class Rep, class Period>
    constexpr Time(std::chrono::duration<Rep, Period> duration)
        : m_Value(WholeMilliseconds(duration))
    {
    }
    template <std::integral T>
    constexpr explicit Time(T milliseconds) : m_Value(static_cast<int64>(milliseconds))
    {
    }
    template <std::floating_point T>
    constexpr explicit Time(T seconds) : m_Value(WholeMilliseconds(seconds * 1000))
    {
    }
    /// A date and time of day. Fields outside their range carry over into the next larger one.
    constexpr Time(int year, int month, int day, int hour, int minute, int second, int millisecond);
    /// A duration.
    constexpr Time(int days, int hours, int minutes, int seconds, int milliseconds);
    /// Takes the fields as they are, without a time zone conversion.
    Time(const tm& fields);

    static Time CurrentTime();
    /// Returns the current difference between local time and UTC, in milliseconds.
    static int64 TZOffset();
    /// Both conversions use the difference that applies at the time itself.
    [[nodiscard]] Time ConvertToUTC() const;
    [[nodiscard]] Time ConvertToLocal() const;

    /// Seconds since 1970.
    int64 ToTimeT() const;
    const Time& FromTimeT(int64 seconds);
    /// Also sets the weekday, the day of the year and the daylight saving flag. Returns `&out`.
    tm* ToTM(tm& out) const;

    void SetOffset(int64 milliseconds) { m_Offset = milliseconds; }
    int64 Offset() const { return m_Offset; }
    /// Returns the time as the sender's clock showed it, before the offset was applied.
    Time GetOriginalTime() const;
    void Reset() { *this = Time(); }

    // Calendar fields

    int Year() const;
    int Month() const;
    int Day() const;
    int Hour() const;
    int Minute() const;
    int Second() const;
    int Millisecond() const;
    void ExtractDate(int& year, int& month, int& day) const;
    void ExtractTime(int& hour, int& minute, int& second) const;
    void ExtractTime(int& hour, int& minute, int& second, int& millisecond) const;

    /// 0 on 1 January.
    int DayOfYear() const;
    /// 0 on Sunday.
    int DayOfWeek() const;
    int DaysLeftInMonth() const;
    /// 1 on 31 December.
    int DaysLeftInYear() const;
    bool DST() const;
    bool LeapYear() const;

    static constexpr bool IsLeapYear(int year);
    /// Returns -1 unless `month` is between 1 and 12.
    static constexpr int DaysInMonth(int year, int month);
    /// Returns the days in the first `months` months, or -1 unless `months` is between 0 and 12.
    static constexpr int DaysInYear(int year, int months);

    // Duration fields

    int64 GetMilliseconds() const { return m_Value % 1000; }
    int64 GetSeconds() const { return m_Value / 1000 % 60; }
    int64 GetMinutes() const { return m_Value / 60'000 % 60; }
    int64 GetHours() const { return m_Value / 3'600'000 % 24; }
    int64 GetDays() const { return m_Value / 86'400'000; }
    constexpr int64 TotalMilliseconds() const { return m_Value; }
    int64 TotalSeconds() const { return m_Value / 1000; }
    int64 TotalMinutes() const { return m_Value / 60'000; }
    int64 TotalHours() const { return m_Value / 3'600'000; }
    constexpr std::chrono::milliseconds ToDuration() const
    {
        return std::chrono::milliseconds(m_Value);
    }
    /// In seconds.
    float ToFloat32() const;

    // Formatting

    /// Accepts the codes of strftime, "%F" for milliseconds, and '#' after '%' to omit leading
    /// zeros.
    String Format(const String& format = k_DefaultDateTime, bool toLocal = true,
                  bool neverIfZero = true) const;

    /// Formats a duration. "%D %H %M %S %X" are the total days, hours, minutes, seconds and
    /// milliseconds; "%d %h %m %s %x" are the remainders within the next larger unit. A digit after
    /// '%' sets the width, and '0' pads with zeros.
    String FormatSpan(const String& format = k_DefaultSpan) const;

    /// Formats a duration in words, such as "1 minute 30 seconds". Starts with the largest unit
    /// between `from` and `max` that the duration reaches, and shows `from - lowest + 1` units.
    /// Returns "a lot" if the duration exceeds `limit`.
    String FormatDuration(DisplayUnits from, DisplayUnits max, DisplayUnits lowest, bool space,
                          int width, char fill, Time limit) const;

    // Arithmetic and comparison

    constexpr explicit operator bool() const { return m_Value != 0; }

    Time& operator+=(const Time& other) { return *this = *this + other; }
    Time& operator-=(const Time& other) { return *this = *this - other; }
    constexpr Time operator-() const { return Time() - *this; }

    // Overflow wraps around, because times from other machines can have any value.
    friend constexpr Time operator+(const Time& a, const Time& b)
    {
        return Time(static_cast<uint64>(a.m_Value) + static_cast<uint64>(b.m_Value));
    }
    friend constexpr Time operator-(const Time& a, const Time& b)
    {
        return Time(static_cast<uint64>(a.m_Value) - static_cast<uint64>(b.m_Value));
    }
    friend constexpr bool operator==(const Time& a, const Time& b)
    {
        return a.m_Value == b.m_Value;
    }
    friend constexpr std::strong_ordering operator<=>(const Time& a, const Time& b)
    {
        return a.m_Value <=> b.m_Value;
    }
    /// Returns -1, 0 or 1.
    int Compare(const Time& other) const;

private:
    static constexpr std::chrono::sys_days k_Epoch = std::chrono::year(1) / 1 / 1;

    // std::chrono::year ends at 32767, far below the range of Time. The calendar repeats every 400
    // years, so whole cycles are split off before a date is passed to <chrono>.
    static constexpr int k_CycleYears = 400;
    static constexpr int64 k_CycleDays =
        std::chrono::floor<std::chrono::days>(std::chrono::years(k_CycleYears)).count();

    /// Returns the number of days from the epoch to the first of the month.
    static constexpr int64 DaysBefore(int year, int month);
    template <std::floating_point T>
    static constexpr int64 WholeMilliseconds(T milliseconds);
    template <class Rep, class Period>
    static constexpr int64 WholeMilliseconds(std::chrono::duration<Rep, Period> duration);
    static constexpr int64 SumMilliseconds(int64 days, int hours, int minutes, int seconds,
                                           int milliseconds);
    /// The daylight saving flag is -1 (unknown).
    tm Fields() const;

    int64 m_Value = 0;
    int64 m_Offset = 0;
};

constexpr int64 Time::DaysBefore(int year, int month)
{
    const auto first =
        std::chrono::year(year % k_CycleYears) / 1 / 1 + std::chrono::months(month - 1LL);
    return year / k_CycleYears * k_CycleDays + (std::chrono::sys_days(first) - k_Epoch).count();
}

constexpr Time::Time(int year, int month, int day, int hour, int minute, int second,
                     int millisecond)
    : m_Value(SumMilliseconds(DaysBefore(year, month) + day - 1, hour, minute, second, millisecond))
{
}

constexpr Time::Time(int days, int hours, int minutes, int seconds, int milliseconds)
    : m_Value(SumMilliseconds(days, hours, minutes, seconds, milliseconds))
{
}

constexpr bool Time::IsLeapYear(int year)
{
    return year >= 1 && std::chrono::year(year % k_CycleYears).is_leap();
}

constexpr int Time::DaysInMonth(int year, int month)
{
    return month < 1 || month > 12 ? -1 : DaysInYear(year, month) - DaysInYear(year, month - 1);
}

constexpr int Time::DaysInYear(int year, int months)
{
    if (months < 0 || months > 12)
        return -1;
    year = std::max(year, 1); // earlier years are not leap years
    return static_cast<int>(DaysBefore(year, months + 1) - DaysBefore(year, 1));
}

template <std::floating_point T>
constexpr int64 Time::WholeMilliseconds(T milliseconds)
{
    constexpr T k_Limit = 9223372036854775808.0; // 2^63
    if (milliseconds >= k_Limit)
        return std::numeric_limits<int64>::max();
    if (milliseconds < -k_Limit)
        return std::numeric_limits<int64>::min();
    return milliseconds == milliseconds ? static_cast<int64>(milliseconds) : 0;
}

template <class Rep, class Period>
constexpr int64 Time::WholeMilliseconds(std::chrono::duration<Rep, Period> duration)
{
    using namespace std::chrono;
    if constexpr (std::floating_point<Rep>)
        return WholeMilliseconds(std::chrono::duration<Rep, std::milli>(duration).count());
    else
        return duration_cast<milliseconds>(duration).count();
}

constexpr int64 Time::SumMilliseconds(int64 days, int hours, int minutes, int seconds,
                                      int milliseconds)
{
    const uint64 value = days * 86'400'000ULL + hours * 3'600'000LL + minutes * 60'000LL
        + seconds * 1000LL + milliseconds;
    return static_cast<int64>(value);
}

}
