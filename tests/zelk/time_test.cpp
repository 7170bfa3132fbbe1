#include "support/print.h"

#include <gtest/gtest.h>
#include <zelk/time.h>

#include <chrono>
#include <cmath>
#include <cstdlib>
#include <limits>

using namespace std::chrono_literals;
using namespace zelk;

namespace {

constexpr int64 k_MaxValue = std::numeric_limits<int64>::max();

String FormatUTC(const Time& time, const char* format)
{
    return time.Format(format, false, false);
}

/// Runs `check` in a child process that starts in the given time zone.
template <class Check>
void ExpectInZone(const char* zone, Check check)
{
    setenv("TZ", zone, 1);
    EXPECT_EXIT(
        {
            check();
            fflush(stdout);
            _exit(testing::Test::HasFailure());
        },
        testing::ExitedWithCode(0), "");
    unsetenv("TZ");
}

TEST(Time, CountsMillisecondsFromYearOne)
{
    static_assert(Time(1, 1, 1, 0, 0, 0, 0) == Time());
    static_assert(Time(1970, 1, 1, 0, 0, 0, 0).TotalMilliseconds() == 62'135'596'800'000);
    static_assert(Time(1, 2, 3, 4, 5).TotalMilliseconds() == 93'784'005);
    static_assert(Time(1.5f).TotalMilliseconds() == 1500);
    static_assert(Time(1500) == Time(1.5));
    static_assert(Time(0.0005f) == Time());

    EXPECT_EQ(Time(2023, 1, 32, 24, 60, 60, 1000), Time(2023, 2, 2, 1, 1, 1, 0));
    EXPECT_EQ(Time().FromTimeT(0), Time(1970, 1, 1, 0, 0, 0, 0));
    EXPECT_EQ(Time(1970, 1, 2, 0, 0, 0, 999).ToTimeT(), 86400);

    EXPECT_EQ(Time(1e30), Time(k_MaxValue));
    EXPECT_EQ(Time(std::nan("")), Time());
}

TEST(Time, FindsTheDateOfEveryDay)
{
    using namespace std::chrono;
    const sys_days first{year{1} / 1 / 1};
    for (sys_days day = first; day < sys_days{year{2402} / 1 / 1}; day += days{1}) {
        const year_month_day expected{day};
        const Time time(int64{(day - first).count()} * 86'400'000 + 1);
        int year, month, dayOfMonth;
        time.ExtractDate(year, month, dayOfMonth);
        ASSERT_EQ(year, int{expected.year()}) << time;
        ASSERT_EQ(month, int(unsigned{expected.month()})) << time;
        ASSERT_EQ(dayOfMonth, int(unsigned{expected.day()})) << time;
        ASSERT_EQ(time, Time(year, month, dayOfMonth, 0, 0, 0, 1));
        ASSERT_EQ(time.DayOfWeek(), int(weekday{day}.c_encoding())) << time;
        ASSERT_EQ(time.DayOfYear(), (day - sys_days{expected.year() / 1 / 1}).count()) << time;
    }
}

TEST(Time, HandlesYearsBeyondTheRangeOfChrono)
{
    EXPECT_EQ(FormatUTC(Time(1'000'000, 2, 29, 0, 0, 0, 0), "%a %Y/%m/%d"), "Tue 1000000/02/29");
    EXPECT_EQ(Time::DaysInMonth(1'000'100, 2), 28);
}

TEST(Time, ComputesMonthAndYearLengths)
{
    const Time leapDay(2000, 2, 29, 0, 0, 0, 0);
    EXPECT_EQ(leapDay.DaysLeftInMonth(), 0);
    EXPECT_EQ(leapDay.DaysLeftInYear(), 307);
    EXPECT_EQ(Time(2001, 12, 31, 0, 0, 0, 0).DaysLeftInYear(), 1);
    EXPECT_EQ(Time::DaysInMonth(1900, 2), 28);
    EXPECT_EQ(Time::DaysInMonth(2000, 2), 29);
    EXPECT_EQ(Time::DaysInMonth(2021, 13), -1);
    EXPECT_EQ(Time::DaysInYear(2024, 12), 366);
    EXPECT_EQ(Time::DaysInYear(2024, 1), 31);
    EXPECT_EQ(Time::DaysInYear(2024, 13), -1);
}

TEST(Time, OnlyCopiesKeepTheOffset)
{
    Time received = 1s;
    received.SetOffset(300);
    EXPECT_EQ(Time(received).GetOriginalTime(), Time(700));
    EXPECT_EQ((received - received).Offset(), 0);
    EXPECT_EQ((received += 1ms).Offset(), 0);
    EXPECT_EQ(received.GetOriginalTime(), Time(1001));
}

TEST(Time, FormatsDates)
{
    const Time time(2024, 3, 5, 7, 8, 9, 7);
    struct Case {
        const char* format;
        const char* text;
    };
    for (const Case& c : {
             Case{k_DefaultDateTime, "2024/03/05 07:08:09.007"},
             {k_DateTimeNicer, "07:08 AM, 05-Mar-2024"},
             {k_LongDate, "5 March, 2024"},
             {"%#m/%#d %#H:%#M:%#S.%#F %-j", "3/5 7:8:9.7 65"},
             {"%a %A %y %j %I%p 100%%F%", "Tue Tuesday 24 065 07AM 100%F"},
         })
        EXPECT_EQ(FormatUTC(time, c.format), c.text);

    EXPECT_EQ(FormatUTC(-time, k_DateTimeNoMS), "-2024/03/05 07:08:09");
    EXPECT_EQ(FormatUTC(Time(), k_DateTimeNoMS), "0001/01/01 00:00:00");
    EXPECT_EQ(Time().Format(), "Never");
    EXPECT_EQ(Time(k_MaxValue).Format(), "Far in the future");
}

TEST(Time, FormatsExtremeValues)
{
    for (const Time& time :
         {Time(k_MaxValue - 1), Time(-k_MaxValue), Time(-k_MaxValue - 1), Time(-1)}) {
        EXPECT_FALSE(time.Format("%c %Z %j %b %a %F").Empty());
        EXPECT_FALSE(time.FormatSpan().Empty());
        EXPECT_FALSE(time.FormatDuration(Time::Seconds, Time::Days, Time::Seconds, true, 0, ' ',
                                         Time(k_MaxValue))
                         .Empty());
        time.DaysLeftInMonth();
        time.DST();
    }
}

TEST(Time, FormatsSpans)
{
    struct Case {
        Time span;
        const char* format;
        const char* text;
    };
    const Time span(0, 1, 2, 3, 4);
    for (const Case& c : {
             Case{span, k_DefaultSpan, "000: 1: 2: 3.  4"},
             {span, k_SpanHMS, "001: 2: 3"},
             {span, "%02h:%02m:%02s.%03x", "01:02:03.004"},
             {span, "%0m|%M|%X|%4S|%12d", " 2|62|3723004|3723| 0"},
             {3004ms, k_SpanAsSeconds, "3.  4"},
             {-3004ms, k_SpanAsSeconds, "-3.  4"},
             {-3004ms, "in %% %q %", "in -% q "},
         })
        EXPECT_EQ(c.span.FormatSpan(c.format), c.text);
}

TEST(Time, FormatsDurationsInWords)
{
    using enum Time::DisplayUnits;
    struct Case {
        Time span;
        Time::DisplayUnits from, max, lowest;
        bool space;
        int width;
        const char* text;
    };
    const Time limit(10, 0, 0, 0, 0);
    for (const Case& c : {
             Case{3'723'004ms, SecondsShort, DaysShort, MillisecondsShort, true, 2, "01 h 02 m"},
             {1'004ms, SecondsShort, DaysShort, MillisecondsShort, false, 2, "01s 004ms"},
             {90'000ms, Minutes, Days, Seconds, true, 0, "1 minute 30 seconds"},
             {-90'000ms, Minutes, Days, Seconds, true, 0, "-1 minutes 30 seconds"},
             {-30'000ms, Minutes, Days, Seconds, true, 0, "-0 minutes 30 seconds"},
             {30'000ms, Minutes, Days, Minutes, true, 0, "1 minute"},
             {72h, Seconds, Hours, Seconds, true, 0, "72 hours"},
             {72h, Seconds, Days, Seconds, true, 0, "3 days"},
             {limit + 1ms, Seconds, Days, Seconds, true, 0, "a lot"},
         })
        EXPECT_EQ(c.span.FormatDuration(c.from, c.max, c.lowest, c.space, c.width, '0', limit),
                  c.text);
}

TEST(Time, ConvertsWithTheUTCOffset)
{
    ExpectInZone("FARM-2:30", [] {
        const Time time(2024, 12, 31, 22, 0, 0, 0);
        EXPECT_EQ(Time::TZOffset(), 9'000'000);
        EXPECT_EQ(time.Format(k_DateTimeNoMS), "2025/01/01 00:30:00");
        EXPECT_EQ(time.Format("%Z %z"), "FARM +0230");
        EXPECT_EQ(time.ConvertToLocal().ConvertToUTC(), time);
    });
}

TEST(Time, ShowsEachTimeWithTheUTCOffsetThatAppliesThen)
{
    struct Case {
        const char* zone;
        Time utc;
        const char* local;
    };
    constexpr const char* k_Berlin = "CET-1CEST,M3.5.0,M10.5.0/3";
    constexpr const char* k_Sydney = "AEST-10AEDT,M10.1.0,M4.1.0/3";
    constexpr const char* k_HalfHour = "LHST-10:30LHDT-11,M10.1.0,M4.1.0";
    for (const Case& c : {
             Case{k_Berlin, Time(2027, 3, 28, 0, 59, 59, 0), "2027/03/28 01:59:59"},
             {k_Berlin, Time(2027, 3, 28, 1, 0, 0, 0), "2027/03/28 03:00:00"},
             {k_Berlin, Time(2027, 10, 31, 0, 59, 59, 0), "2027/10/31 02:59:59"},
             {k_Berlin, Time(2027, 10, 31, 1, 0, 0, 0), "2027/10/31 02:00:00"},
             {k_Sydney, Time(2027, 4, 3, 15, 59, 59, 0), "2027/04/04 02:59:59"},
             {k_Sydney, Time(2027, 4, 3, 16, 0, 0, 0), "2027/04/04 02:00:00"},
             {k_HalfHour, Time(2027, 10, 2, 15, 29, 59, 0), "2027/10/03 01:59:59"},
             {k_HalfHour, Time(2027, 10, 2, 15, 30, 0, 0), "2027/10/03 02:30:00"},
         }) {
        ExpectInZone(c.zone, [&c] {
            Time::TZOffset(); // cached
            EXPECT_EQ(c.utc.Format(k_DateTimeNoMS), c.local);
            for (const Time& nearby : {c.utc - 24h, c.utc - 90min, c.utc + 90min, c.utc + 24h})
                EXPECT_EQ(nearby.ConvertToLocal().ConvertToUTC(), nearby);
        });
    }
}

TEST(Time, ConvertsASkippedOrRepeatedHourToTheLaterTime)
{
    struct Case {
        const char* zone;
        Time local;
        Time utc;
    };
    constexpr const char* k_Berlin = "CET-1CEST,M3.5.0,M10.5.0/3";
    constexpr const char* k_LosAngeles = "PST8PDT,M3.2.0,M11.1.0";
    for (const Case& c : {
             Case{k_Berlin, Time(2027, 3, 28, 2, 30, 0, 0), Time(2027, 3, 28, 1, 30, 0, 0)},
             {k_Berlin, Time(2027, 10, 31, 2, 30, 0, 0), Time(2027, 10, 31, 1, 30, 0, 0)},
             {k_LosAngeles, Time(2027, 3, 14, 2, 30, 0, 0), Time(2027, 3, 14, 10, 30, 0, 0)},
             {k_LosAngeles, Time(2027, 11, 7, 1, 30, 0, 0), Time(2027, 11, 7, 9, 30, 0, 0)},
         })
        ExpectInZone(c.zone, [&c] { EXPECT_EQ(c.local.ConvertToUTC(), c.utc); });
}

TEST(Time, KeepsTimesInsideTheDaylightSavingGap)
{
    ExpectInZone("CET-1CEST,M3.5.0,M10.5.0/3", [] {
        const Time skipped(2024, 3, 31, 2, 30, 0, 0);
        EXPECT_EQ(FormatUTC(skipped, k_DateTimeNoMS), "2024/03/31 02:30:00");
        for (const Time& time :
             {skipped, Time(2024, 1, 1, 0, 0, 0, 0), Time(2024, 7, 1, 0, 0, 0, 0)}) {
            tm fields;
            EXPECT_EQ(Time(*time.ToTM(fields)), time);
        }
        EXPECT_TRUE(Time(2024, 7, 1, 0, 0, 0, 0).DST());
        EXPECT_FALSE(Time(2024, 1, 1, 0, 0, 0, 0).DST());
    });
}

TEST(Time, NormalizesFieldsOutOfRange)
{
    tm fields{};
    fields.tm_year = 124;
    fields.tm_mon = -13;
    fields.tm_mday = 32;
    EXPECT_EQ(Time(fields), Time(2023, 1, 1, 0, 0, 0, 0));
}

TEST(Time, CurrentTimeMatchesTheSystemClock)
{
    // time() would not do as a bound: it reads a coarse clock, which lags by a few milliseconds.
    using std::chrono::system_clock;
    const int64 before = system_clock::to_time_t(system_clock::now());
    const Time now = Time::CurrentTime();
    EXPECT_GE(now.ToTimeT(), before);
    EXPECT_LE(now.ToTimeT(), system_clock::to_time_t(system_clock::now()));
}

}
