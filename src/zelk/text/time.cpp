#include <zelk/time.h>

#include <atomic>
#include <chrono>
#include <mutex>

namespace zelk {
namespace {

constexpr int64 k_1970 = 62'135'596'800; // in seconds

/// Held while glibc rereads the time zone. ThreadSanitizer cannot see glibc's own lock for that.
constinit std::mutex s_TimeZoneMutex;

/// Returns the difference between local time and UTC, in seconds, that applies at `utc`.
int UTCOffsetAt(time_t utc)
{
    // This is called for every log line, and localtime_r is slow and takes a global lock. Offsets
    // change only on minute boundaries, so the result is cached for the current minute.
    struct CachedOffset {
        int minute;
        int seconds;
    };
    static std::atomic<CachedOffset> s_Cache{CachedOffset{-1, 0}};

    const CachedOffset cached = s_Cache.load(std::memory_order_relaxed);
    if (cached.minute == utc / 60)
        return cached.seconds;

    const bool isCurrent = utc / 60 == time(nullptr) / 60;
    const std::lock_guard lock(s_TimeZoneMutex);
    if (isCurrent)
        tzset(); // the administrator may have changed the zone
    tm local{};
    localtime_r(&utc, &local);
    const int seconds = static_cast<int>(local.tm_gmtoff);
    if (isCurrent)
        s_Cache.store({static_cast<int>(utc / 60), seconds}, std::memory_order_relaxed);
    return seconds;
}

}

Time::Time(const tm& fields)
    : Time(fields.tm_year + 1900 + fields.tm_mon / 12, fields.tm_mon % 12 + 1, fields.tm_mday,
           fields.tm_hour, fields.tm_min, fields.tm_sec, 0)
{
}

Time Time::CurrentTime()
{
    const auto since1970 = std::chrono::system_clock::now().time_since_epoch();
    return Time(k_1970 * 1000) + since1970;
}

int64 Time::TZOffset()
{
    return UTCOffsetAt(time(nullptr)) * 1000LL;
}

Time Time::ConvertToUTC() const
{
    // The offset after a clock change is tried first. So an hour that is skipped or repeated becomes the
    // later time, and a job never starts too early. The answer of mktime would depend on earlier calls.
    const Time utc =
        *this - std::chrono::seconds(UTCOffsetAt((*this + std::chrono::days(1)).ToTimeT()));
    return *this - std::chrono::seconds(UTCOffsetAt(utc.ToTimeT()));
}

Time Time::ConvertToLocal() const
{
    return *this + std::chrono::seconds(UTCOffsetAt(ToTimeT()));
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
    const std::lock_guard lock(s_TimeZoneMutex);
    mktime(&local); // on a copy: it shifts times inside the daylight saving gap
    out.tm_isdst = local.tm_isdst;
    out.tm_gmtoff = local.tm_gmtoff;
    out.tm_zone = local.tm_zone;
    return &out;
}

tm Time::Fields() const
{
    using namespace std::chrono;
    const int cycles = static_cast<int>(GetDays() / k_CycleDays);
    const sys_days day = k_Epoch + days(GetDays() % k_CycleDays);
    const year_month_day date(day);

    tm fields{};
    fields.tm_year = cycles * k_CycleYears + int(date.year()) - 1900;
    fields.tm_mon = unsigned(date.month()) - 1;
    fields.tm_mday = unsigned(date.day());
    fields.tm_hour = Hour();
    fields.tm_min = Minute();
    fields.tm_sec = Second();
    fields.tm_wday = weekday(day).c_encoding();
    fields.tm_yday = (day - sys_days(date.year() / January / 1)).count();
    fields.tm_isdst = -1;
    return fields;
}

Time Time::GetOriginalTime() const
{
    return *this - Time(m_Offset);
}

int Time::Year() const
{
    return Fields().tm_year + 1900;
}

int Time::Month() const
{
    return Fields().tm_mon + 1;
}

int Time::Day() const
{
    return Fields().tm_mday;
}

int Time::Hour() const
{
    return static_cast<int>(GetHours());
}

int Time::Minute() const
{
    return static_cast<int>(GetMinutes());
}

int Time::Second() const
{
    return static_cast<int>(GetSeconds());
}

int Time::Millisecond() const
{
    return static_cast<int>(GetMilliseconds());
}

void Time::ExtractDate(int& year, int& month, int& day) const
{
    const tm fields = Fields();
    year = fields.tm_year + 1900;
    month = fields.tm_mon + 1;
    day = fields.tm_mday;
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
    return Fields().tm_yday;
}

int Time::DayOfWeek() const
{
    return Fields().tm_wday;
}

int Time::DaysLeftInMonth() const
{
    return DaysInMonth(Year(), Month()) - Day();
}

int Time::DaysLeftInYear() const
{
    return DaysInYear(Year(), 12) - DayOfYear();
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
