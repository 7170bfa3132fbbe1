// The master compiles this file too, because it cannot load the graphical toolkit.

#include <wx/stringtotime.h>

#include <mutex>

#include <wx/datetime.h>

namespace plonix {
namespace {

/// Smaller numbers, which lie before 1970, are not taken for milliseconds.
constexpr int64 k_SmallestTimeNumber = 62135596750000;

bool HasPassedToday(const wxDateTime& time)
{
    const wxDateTime now = wxDateTime::Now();
    return std::pair(time.GetHour(), time.GetMinute()) < std::pair(now.GetHour(), now.GetMinute());
}

/// Each parser must consume the whole string, or "2024-01-31" would be read as 8 p.m.
wxDateTime ParseLocal(const wxString& text)
{
    wxString::const_iterator end;
    if (wxDateTime both; both.ParseDateTime(text, &end) && end == text.end())
        return both;
    if (wxDateTime time; time.ParseTime(text, &end) && end == text.end())
        return HasPassedToday(time) ? time + wxDateSpan::Day() : time;
    if (wxDateTime date; date.ParseDate(text, &end) && end == text.end())
        return date.ResetTime();
    return {};
}

}

Time StringToTime(const String& text)
{
    if (text.Empty())
        return {};

    const int64 number = text.Int64();
    if (number >= k_SmallestTimeNumber && text == String(std::to_string(number)))
        return Time(number);

    // The parsers use unguarded caches.
    static std::mutex s_Parsing;
    const std::lock_guard lock(s_Parsing);

    const wxDateTime parsed = ParseLocal(wxString::FromUTF8(String(text).Trim().c_str()));
    if (!parsed.IsValid())
        return {};
    return Time(1970, 1, 1, 0, 0, 0, 0) + Time(parsed.GetValue().GetValue());
}

}
