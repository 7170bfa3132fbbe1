#include <plonix/engine.h>

#include <algorithm>

#include <plonix/parametervalues.h>
#include <zelk/format.h>

namespace plonix {

namespace {

constexpr const char* k_RestrictedDayNames[] = {"sunday",   "monday", "tuesday", "wednesday",
                                                "thursday", "friday", "saturday"};

/// The extra millisecond distinguishes midnight from the zero time, which means "not set".
Time MinuteOfDay(int hour, int minute)
{
    return Time(0, hour, minute, 0, 1);
}

Time ParseMinuteOfDay(const String& text)
{
    if (!text.Contains(":"))
        return Time();
    return MinuteOfDay(text.LeftFirst(":").Int(), text.RightFirst(":").Int());
}

String FormatMinuteOfDay(const Time& time)
{
    return SFormat("%lld:%02lld", time.GetHours(), time.GetMinutes());
}

bool IsValidPeriod(const Time& start, const Time& end)
{
    return start && end && start != end;
}

}

CommonEngine::CommonEngine() : PlonixObject(/*generateID=*/false, k_DefaultEngineID) {}

bool CommonEngine::Enabled() const
{
    return Get(p_Enabled).Bool();
}

void CommonEngine::SetEnabled(bool enabled)
{
    Set(p_Enabled, enabled ? k_Yes : k_No);
}

int CommonEngine::Priority() const
{
    return Get(p_Priority).Int();
}

void CommonEngine::SetPriority(signed char priority)
{
    Set(p_Priority, std::to_string(priority));
}

unsigned int CommonEngine::UseCores() const
{
    return Get(p_UseCores).Uint();
}

void CommonEngine::SetUseCores(unsigned int cores)
{
    Set(p_UseCores, std::to_string(cores));
}

int CommonEngine::ForceCores() const
{
    return Get(p_ForceCores).Int();
}

void CommonEngine::SetForceCores(int cores)
{
    Set(p_ForceCores, std::to_string(cores));
}

unsigned int CommonEngine::GetIdleSleepTime() const
{
    return Get(p_IdleSleepTime).Uint();
}

void CommonEngine::SetIdleSleepTime(unsigned int minutes)
{
    Set(p_IdleSleepTime, std::to_string(minutes));
}

unsigned int CommonEngine::GetMinSleepTime() const
{
    return Get(p_MinSleepTime).Uint();
}

void CommonEngine::SetMinSleepTime(unsigned int minutes)
{
    Set(p_MinSleepTime, std::to_string(minutes));
}

String CommonEngine::GetEventCommand(const String& event) const
{
    return Get(event);
}

void CommonEngine::SetEventCommand(const String& event, const String& command)
{
    Set(event, command);
}

vector<UID> CommonEngine::GetAllPools() const
{
    return StringToUIDs(Get(p_Pools));
}

void CommonEngine::SetPools(const vector<UID>& pools)
{
    Set(p_Pools, UIDsToString(pools));
}

bool CommonEngine::RemovePool(const UID& pool)
{
    // An inherited list is not copied, or the engine would stop following the default engine.
    const String id = pool.ToString();
    String pools = Get(p_Pools, /*inherit=*/false);
    const int position = pools.FindNoCase(id);
    if (position < 0)
        return false;

    // The comma before the ID goes with it; for the first ID, the comma after it.
    Set(p_Pools, pools.Erase(std::max(position - 1, 0), id.Length() + 1));
    return true;
}

bool CommonEngine::CanWorkOnType(const UID& product) const
{
    const String disabled = Get(p_DisableProducts);
    return disabled.Empty() || disabled.FindNoCase(product.ToString()) < 0;
}

set<UID> CommonEngine::DisabledProducts() const
{
    return StringToUIDSet(Get(p_DisableProducts));
}

void CommonEngine::DisableProducts(const set<UID>& products)
{
    Set(p_DisableProducts, UIDsToString(products));
}

bool CommonEngine::Restricted() const
{
    return Get(p_Restricted).Bool();
}

void CommonEngine::Restrict(bool restricted)
{
    Set(p_Restricted, restricted ? k_Yes : k_No);
}

unsigned int CommonEngine::RestrictedCores() const
{
    return Get(p_RestrictedCores).Uint();
}

void CommonEngine::RestrictCores(unsigned int cores)
{
    Set(p_RestrictedCores, std::to_string(cores));
}

unsigned char CommonEngine::RestrictedDays() const
{
    unsigned char days = 0;
    for (const String& name : SplitAndTrim(Get(p_RestrictedDays), ",")) {
        for (size_t day = 0; day < std::size(k_RestrictedDayNames); ++day) {
            if (name %= k_RestrictedDayNames[day])
                days |= 1 << day;
        }
    }
    return days;
}

void CommonEngine::RestrictDays(unsigned char days)
{
    vector<String> names;
    for (size_t day = 0; day < std::size(k_RestrictedDayNames); ++day) {
        if (days & 1 << day)
            names.emplace_back(k_RestrictedDayNames[day]);
    }
    Set(p_RestrictedDays, JoinStrings(names, ","));
}

bool CommonEngine::RestrictedTimes(Time& start, Time& end) const
{
    const String period = Get(p_RestrictedTimes);
    if (!period.Contains("-"))
        return false;

    start = ParseMinuteOfDay(period.LeftFirst("-"));
    end = ParseMinuteOfDay(period.RightFirst("-"));
    return IsValidPeriod(start, end);
}

void CommonEngine::RestrictTimes(const Time& start, const Time& end)
{
    Set(p_RestrictedTimes,
        IsValidPeriod(start, end) ? FormatMinuteOfDay(start) + '-' + FormatMinuteOfDay(end)
                                  : String());
}

bool CommonEngine::IsRestricted(const Time& now) const
{
    if (!Restricted())
        return false;

    const Time local = now.ConvertToLocal();
    Time start;
    Time end;
    if (!(RestrictedDays() & 1 << local.DayOfWeek()) || !RestrictedTimes(start, end))
        return false;

    const Time minute = MinuteOfDay(local.Hour(), local.Minute());
    return start < end ? start < minute && minute < end : minute < end || start < minute;
}

}
