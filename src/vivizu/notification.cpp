#include "notification.h"

#include <iterator>

#include <wx/translation.h>

#include <plonix/job.h>
#include <wx/wxpstring.h>

#include "farmmirror.h"

namespace plonix {
namespace {

constexpr const char* k_EventNames[] = {
    "Job Created",
    "Job Updated",
    "Job Paused",
    "Job Resumed",
    "Job First Started",
    "Work Assigned",
    "Work Started",
    "Work Changed",
    "Work Finished",
    "Work Finished Successfully",
    "Work Finished Unsuccessfully",
    "Job Finished",
    "Job Deleted",
};

constexpr const char* k_ActionNames[] = {
    "Display a Message", "Play a Sound", "Send an Email", "Execute a Command", "Save the Job",
};

struct ComparisonRow {
    const char* connector;
    bool (*passes)(const String& actual, const String& value);
};

constexpr ComparisonRow k_Comparisons[] = {
    {wxTRANSLATE(" is "), [](auto& actual, auto& value) { return actual == value; }},
    {wxTRANSLATE(" is not "), [](auto& actual, auto& value) { return actual != value; }},
    {wxTRANSLATE(" contains "), [](auto& actual, auto& value) { return actual.Contains(value); }},
    {wxTRANSLATE(" starts with "),
     [](auto& actual, auto& value) { return actual.StartsWith(value); }},
    {wxTRANSLATE(" ends with "), [](auto& actual, auto& value) { return actual.EndsWith(value); }},
};

constexpr ComparisonRow k_UnknownComparison = {
    wxTRANSLATE(" compared with "),
    [](auto&, auto&) { return false; },
};

/// Returns `fallback` for an index that the table does not have.
template <class T, size_t size>
constexpr const T& RowOr(const T (&table)[size], int index, const T& fallback)
{
    return index >= 0 && index < static_cast<int>(size) ? table[index] : fallback;
}

constexpr const char* k_UnknownEvent = "Unknown Event";
constexpr const char* k_UnknownAction = "Unknown Action";

String Translated(const char* text)
{
    return FromWx(wxGetTranslation(text));
}

}

bool Notification::Matches(int event, const Job& job, const FarmMirror& farm) const
{
    return Enabled && Event == event && (AllJobs || PassesFilter(job, farm));
}

bool Notification::PassesFilter(const Job& job, const FarmMirror& farm) const
{
    String actual;
    if (!job.GetParameter(Parameter, actual))
        return false;
    if (!IsPoolFilter())
        return DoCompare(actual);

    // A job that was never given a pool uses the whole farm.
    if (actual.Empty())
        actual = UID::Null.ToString();
    UID id;
    if (id.FromString(Value))
        return DoCompare(actual);
    if (!id.FromString(actual))
        return false;
    const std::optional<String> name = farm.FindPoolName(id);
    return name && DoCompare(*name);
}

bool Notification::IsPoolFilter() const
{
    return Parameter %= p_Pool;
}

bool Notification::DoCompare(const String& actual) const
{
    const ComparisonRow& row = RowOr(k_Comparisons, Comparison, k_UnknownComparison);
    return row.passes(ToLower(actual), ToLower(Value));
}

String Notification::GetJobsString() const
{
    if (AllJobs)
        return Translated(wxTRANSLATE("All Jobs"));
    const ComparisonRow& row = RowOr(k_Comparisons, Comparison, k_UnknownComparison);
    return Parameter + Translated(row.connector) + Value;
}

const char* Notification::GetEventString() const
{
    return RowOr(k_EventNames, Event, k_UnknownEvent);
}

const char* Notification::GetActionString() const
{
    return RowOr(k_ActionNames, Action, k_UnknownAction);
}

String Notification::Describe() const
{
    return GetJobsString() + " " + GetEventString() + " " + GetActionString();
}

}
