#include <zelk/time.h>

#include <atomic>
#include <chrono>

namespace zelk {
namespace {

constexpr int64 k_Day = 86'400'000;
constexpr int64 k_1970 = 62'135'596'800; // in seconds

struct Date {
    int year;
    int month;
    int day;
    int dayOfYear; // 0 on 1 January
};

Date FindDate(int64 value)
{
    int64 days = value / k_Day;
    const int64 years400 = days / 146'097;
    days %= 146'097;
    // The last day of a leap year that ends a cycle belongs to the cycle's last part.
    const int64 years100 = std::min<int64>(days / 36'524, 3);
    days -= years100 * 36'524;
    const int64 years4 = days / 1461;
    days %= 1461;
    const int64 years1 = std::min<int64>(days / 365, 3);

    const int year = static_cast<int>(1 + 400 * years400 + 100 * years100 + 4 * years4 + years1);
    const int day = static_cast<int>(days - years1 * 365);
    int month = day / 31 + 1; // this one or the next
    if (day >= Time::DaysInYear(year, month))
        month++;
    return {year, month, day - Time::DaysInYear(year, month - 1) + 1, day};
}

}

Time::Time(const tm& fields)
{
    // Only the month must be in range; the rest adds up.
    const int month = fields.tm_mon % 12;
    const int years = fields.tm_mon / 12 - (month < 0);
    *this = Time(fields.tm_year + 1900 + years, month + (month < 0 ? 13 : 1), fields.tm_mday,
                 fields.tm_hour, fields.tm_min, fields.tm_sec, 0);
}

Time Time::CurrentTime()
{
    const auto since1970 = std::chrono::system_clock::now().time_since_epoch();
    return Time(k_1970 * 1000) + since1970;
}

int64 Time::TZOffset()
{
    // Every line of a log asks, and the system answers slowly and under a lock. Offsets change on
    // the minute.
    struct CachedOffset {
        int minute;
        int seconds;
    };
    static std::atomic<CachedOffset> s_Cache{CachedOffset{-1, 0}};

    const time_t now = time(nullptr);
    CachedOffset cached = s_Cache.load(std::memory_order_relaxed);
    if (cached.minute != now / 60) {
        tzset(); // the administrator may have changed the zone
        tm local;
        localtime_r(&now, &local);
        cached = {static_cast<int>(now / 60), static_cast<int>(local.tm_gmtoff)};
        s_Cache.store(cached, std::memory_order_relaxed);
    }
    return cached.seconds * 1000LL;
}

Time Time::ConvertToUTC() const
{
    return *this - Time(TZOffset());
}

Time Time::ConvertToLocal() const
{
    return *this + Time(TZOffset());
}

int64 Time::ToTimeT() const
{
    return (*this - Time(k_1970 * 1000)).m_Value / 1000;
}

const Time& Time::FromTimeT(int64 seconds)
{
    return *this = Time((static_cast<uint64>(seconds) + k_1970) * 1000);
}

tm* Time::ToTM(tm& out) const
{
    out = Fields();
    tm local = out;
    mktime(&local); // may move a time of day that the change to summer time leaves out
    out.tm_isdst = local.tm_isdst;
    out.tm_gmtoff = local.tm_gmtoff;
    out.tm_zone = local.tm_zone;
    return &out;
}

tm Time::Fields() const
{
    const Date date = FindDate(m_Value);
    tm fields{};
    fields.tm_year = date.year - 1900;
    fields.tm_mon = date.month - 1;
    fields.tm_mday = date.day;
    fields.tm_hour = Hour();
    fields.tm_min = Minute();
    fields.tm_sec = Second();
    fields.tm_wday = DayOfWeek();
    fields.tm_yday = date.dayOfYear;
    fields.tm_isdst = -1;
    return fields;
}

Time Time::GetOriginalTime() const
{
    return *this - Time(m_Offset);
}

int Time::Year() const
{
    return FindDate(m_Value).year;
}

int Time::Month() const
{
    return FindDate(m_Value).month;
}

int Time::Day() const
{
    return FindDate(m_Value).day;
}

int Time::Hour() const
{
    return static_cast<int>(m_Value % k_Day / 3'600'000);
}

int Time::Minute() const
{
    return static_cast<int>(m_Value % 3'600'000 / 60'000);
}

int Time::Second() const
{
    return static_cast<int>(m_Value % 60'000 / 1000);
}

int Time::Millisecond() const
{
    return static_cast<int>(m_Value % 1000);
}

void Time::ExtractDate(int& year, int& month, int& day) const
{
    const Date date = FindDate(m_Value);
    year = date.year;
    month = date.month;
    day = date.day;
}

void Time::ExtractTime(int& hour, int& minute, int& second) const
{
    hour = Hour();
    minute = Minute();
    second = Second();
}

void Time::ExtractTime(int& hour, int& minute, int& second, int& millisecond) const
{
    ExtractTime(hour, minute, second);
    millisecond = Millisecond();
}

int Time::DayOfYear() const
{
    return FindDate(m_Value).dayOfYear;
}

int Time::DayOfWeek() const
{
    return static_cast<int>((m_Value / k_Day + 1) % 7); // the first day was a Monday
}

int Time::DaysLeftInMonth() const
{
    const Date date = FindDate(m_Value);
    return DaysInMonth(date.year, date.month) - date.day;
}

int Time::DaysLeftInYear() const
{
    const Date date = FindDate(m_Value);
    return DaysInYear(date.year, 12) - date.dayOfYear;
}

bool Time::DST() const
{
    tm fields;
    return ToTM(fields)->tm_isdst > 0;
}

bool Time::LeapYear() const
{
    return IsLeapYear(Year());
}

float Time::ToFloat32() const
{
    return static_cast<float>(m_Value % 1000) / 1000 + static_cast<float>(m_Value / 1000);
}

int Time::Compare(const Time& other) const
{
    return (m_Value > other.m_Value) - (m_Value < other.m_Value);
}

}
