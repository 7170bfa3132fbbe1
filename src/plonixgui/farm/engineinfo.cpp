#include "farm/engineinfo.h"

#include <plonix/failures.h>
#include <zelk/format.h>

#include "farm/refresh.h"
#include "farm/worklist.h"

namespace plonix {
namespace {

/// Returns "1 Worker", "2 Workers" and so on.
String Count(uint64 count, const char* noun)
{
    return SFormat("%llu %s%s", count, noun, count == 1 ? "" : "s");
}

}

int EngineInfo::RunningWork() const
{
    const int count = static_cast<int>(WorkList::GetEngineCurrentCount(ID()));
    return Enabled() ? count : -count;
}

String EngineInfo::StatusString(Time now) const
{
    const int work = RunningWork();
    if (work < 0)
        return "Disabled: " + Count(-work, "Worker");
    if (work > 0) {
        const String workers = Count(work, "Worker");
        return IsRestricted(now) ? SFormat("Restricted to %u: ", RestrictedCores()) + workers
                                 : workers;
    }

    if (Status() == k_Asleep)
        return "Asleep";
    if (!Online())
        return "Offline";
    if (!Enabled())
        return "Disabled";
    if (!IsRestricted(now))
        return "Enabled";
    const unsigned cores = RestrictedCores();
    return cores > 0 ? SFormat("Restricted to %u", cores) : String("Restricted");
}

String EngineInfo::Restrictions() const
{
    if (!Restricted())
        return {};

    String days = "SMTWTFS";
    for (int day = 0; day < days.Length(); day++) {
        if (!(RestrictedDays() >> day & 1))
            days[day] = '-';
    }
    Time start;
    Time end;
    RestrictedTimes(start, end);
    return Count(RestrictedCores(), "core") + ":  " + days + "  "
        + SFormat("%02lld:%02lld - %02lld:%02lld", start.GetHours(), start.GetMinutes(),
                  end.GetHours(), end.GetMinutes());
}

String EngineInfo::DisplayFailures() const
{
    const Failures::EngineCounts counts = Failures::EngineFailureCounts(ID());
    const String failures = Count(counts.failures, "Failure");
    if (counts.failures == 0)
        return failures;
    return failures + " (" + Count(counts.jobs, "Job") + " " + Count(counts.types, "Product") + ")";
}

void EngineInfo::RequestHistory()
{
    if (!std::exchange(m_KeepsHistory, true))
        RequestEngineHistory(ID());
}

}
