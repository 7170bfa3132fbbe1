// The master compiles this file too, because it cannot load the graphical toolkit.

#include <wx/stringtotime.h>

#include <algorithm>
#include <mutex>

#include <wx/datetime.h>

#include <plonix/datetext.h>
#include <zelk/clocale.h>

namespace plonix {
namespace {

/// Earlier times, before 1970, are misread numbers, such as the year in "1/5/27".
constexpr Time k_Earliest(62135596750000);

bool HasPassedToday(const wxDateTime& time)
{
    const wxDateTime now = wxDateTime::Now();
    return std::pair(time.GetHour(), time.GetMinute()) < std::pair(now.GetHour(), now.GetMinute());
}

/// Each parser must consume the whole string, or "2024-01-31" would be read as 8 p.m.
wxDateTime ParseLocal(const wxString& text, TimeOfDay timeOfDay)
{
    wxString::const_iterator end;
    if (wxDateTime both; both.ParseDateTime(text, &end) && end == text.end())
        return both;
    if (wxDateTime time; time.ParseTime(text, &end) && end == text.end())
        return timeOfDay == TimeOfDay::Next && HasPassedToday(time) ? time + wxDateSpan::Day()
                                                                    : time;
    if (wxDateTime date; date.ParseDate(text, &end) && end == text.end())
        return date.ResetTime();
    return {};
}

/// For the functions of the library that read jobs.
const struct Registration {
    Registration()
    {
        ReadWrittenTime = [](const String& text) { return StringToTime(text); };
    }
} s_Registration;

}

std::optional<Time> StringToTime(const String& text, TimeOfDay timeOfDay)
{
    String trimmed = String(text).Trim();
    constexpr std::string_view k_NoTime[] = {"", "0", "0.0", "-1", "now", "never", "none"};
    if (std::ranges::any_of(k_NoTime, [&](std::string_view word) { return trimmed %= word; }))
        return Time();

    const Time number(trimmed.Int64());
    if (number >= k_Earliest && trimmed == String(std::to_string(number.TotalMilliseconds())))
        return number;

    // The toolkit would take the first number for the month if it can be one.
    trimmed.RegexReplace(R"(\b(\d\d?)\. *(\d\d?)\. *(\d{4})\b)", "$3-$2-$1");
    // It would take "7.30" for a day, and knows only "PM". Filters such as "created>12.10" mean the day.
    if (timeOfDay == TimeOfDay::Next)
        trimmed.RegexReplace(R"((^| )([01]?\d|2[0-3])[.,]([0-5]?\d)(?=$| *[AaPp][Mm]$))",
                             "$1$2:$3");
    trimmed.RegexReplace(R"((\d) *([AaPp][Mm])$)", R"($1 \U$2)");
    if (const std::optional<Time> date = ReadDate(trimmed))
        return date;
    // The toolkit would take the 13th month for a day.
    const String day = trimmed.LeftFirst(" ");
    if (day.RegexMatch(R"(\d{4}[-/]\d+[-/]\d+)") && !ReadDate(day))
        return {};

    // The parsers use unguarded caches.
    static std::mutex s_Parsing;
    const std::lock_guard lock(s_Parsing);
    const wxString written = wxString::FromUTF8(trimmed.c_str());
    wxDateTime parsed = ParseLocal(written, timeOfDay);
    if (!parsed.IsValid()) {
        const CLocaleScope english; // other languages have no "PM"
        parsed = ParseLocal(written, timeOfDay);
    }
    if (!parsed.IsValid())
        return {};
    // The toolkit takes "Monday" for a day of this week, and "Jan 5" for one of this year.
    if (timeOfDay == TimeOfDay::Next && parsed < wxDateTime::Today()
        && !trimmed.RegexMatch(R"(.*\d{4}.*)"))
        return {};
    const Time time = Time(1970, 1, 1, 0, 0, 0, 0) + Time(parsed.GetValue().GetValue());
    return time < k_Earliest ? std::nullopt : std::optional(time);
}

}
