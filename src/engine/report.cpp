#include "report.h"

#include <plonix/jobfactory.h>
#include <plonix/product.h>
#include <zelk/format.h>
#include <zelk/platform.h>

namespace plonix {
namespace {

constexpr const char* k_ReportedEvents[] = {p_WorkAssignedEvt,
                                            p_FirstWorkEvt,
                                            p_WorkStartedEvt,
                                            p_WorkParameterChangedEvt,
                                            p_WorkPostExecuteEvt,
                                            p_WorkPostExecuteSuccessfulEvt,
                                            p_WorkPostExecuteUnsuccessfulEvt,
                                            p_WorkFinishedEvt,
                                            p_WorkFinishedSuccessfulEvt,
                                            p_WorkFinishedUnsuccessfulEvt,
                                            p_FinishedJobEvt};

constexpr const char* k_ListItem = "\n    ";

String StatusText(const Engine& engine)
{
    switch (engine.Status()) {
    case Engine::k_Asleep: return "Asleep";
    case Engine::k_Offline: return "Offline";
    case Engine::k_Online: return engine.Enabled() ? "Enabled" : "Disabled";
    default: return "Unknown";
    }
}

String UpTimeText(const Time& upTime)
{
    return upTime.FormatDuration(Time::Minutes, Time::Days, Time::Minutes, /*space=*/true,
                                 /*width=*/0, ' ', /*limit=*/std::chrono::days(1000));
}

String PowerSavingText(const Engine& engine)
{
    const auto after = [](unsigned int minutes) {
        return minutes ? SFormat("after %u minutes", minutes) : String("never");
    };
    return "Sleep " + after(engine.GetIdleSleepTime()) + ", Wake "
        + after(engine.GetMinSleepTime());
}

String ForceCoresText(int cores)
{
    if (cores == -1)
        return "Use the Job CPU setting";
    if (cores == 0)
        return "Always 1 per engine";
    return SFormat("Always use %d cores for work on this engine", cores);
}

String DaysText(unsigned char days)
{
    constexpr const char* k_Names[] = {"Sunday",   "Monday", "Tuesday", "Wednesday",
                                       "Thursday", "Friday", "Saturday"};
    String text;
    for (size_t day = 0; day < std::size(k_Names); ++day) {
        if (days & 1 << day)
            AppendSeparated(text, ", ", k_Names[day]);
    }
    return text.Empty() ? "No Days" : text;
}

String RestrictionsText(const Engine& engine)
{
    if (!engine.Restricted())
        return "None";

    const auto timeOfDay = [](const Time& time) {
        return time ? SFormat("%lld:%02lld", time.GetHours(), time.GetMinutes()) : String("Never");
    };
    Time start;
    Time end;
    engine.RestrictedTimes(start, end);
    return SFormat("%u cores available: ", engine.RestrictedCores())
        + DaysText(engine.RestrictedDays()) + " -- Start " + timeOfDay(start) + ", End "
        + timeOfDay(end);
}

String ProductList(const Engine& engine)
{
    String list;
    set<UID> disabled = engine.DisabledProducts();
    for (const UID& id : JobFactory::ListProducts()) {
        const auto product = JobFactory::GetProduct(id);
        if (!disabled.erase(id) && product)
            list += k_ListItem + id.ToString() + ": " + product->Name();
    }
    for (const UID& id : disabled)
        list += k_ListItem + ("DISABLED: " + id.ToString()) + ": UNKNOWN PRODUCT";
    return list;
}

String PoolList(const Engine& engine)
{
    String list;
    for (const UID& pool : engine.GetAllPools())
        list += k_ListItem + pool.ToString();
    return list;
}

String EventCommandList(const Engine& engine)
{
    String list;
    for (const String event : k_ReportedEvents)
        list += k_ListItem + event + ": " + engine.GetEventCommand(event);
    return list;
}

}

String EngineReport(const Engine& engine, const Time& now)
{
    const bool online = engine.Online();
    const vector<String> lines = {
        "ID:           " + engine.ID().ToString(),
        "Name:         " + engine.Name(),
        "Version:      " + VER_STRING(engine.Version()),
        "Hardware:     " + engine.Hardware(),
        "OS:           " + engine.PlatformName() + ": " + engine.OperatingSystem(),
        "Memory:       " + engine.Memory() + SFormat(" (%u MB)", engine.RAM()),
        "",
        "Status:       " + StatusText(engine),
        "Uptime:       " + (online ? UpTimeText(now - engine.StartTime()) : ""),
        "CPUs:         " + SFormat("%u of %u", engine.UseCPUsAtTime(now), engine.MaxCores()),
        "Priority:     " + SFormat("%d", engine.Priority()),
        "Hostname:     " + engine.Hostname(),
        "Listening on: " + engine.LastKnownIP().PeerAsString(),
        "MAC Address:  " + engine.MACAddressString('-', /*upperCase=*/false),
        "History Log:  " + (online ? engine.SharedHistoryLog().ToString() : "Unavailable"),
        "Info Server:  " + (online ? engine.InfoPeer().PeerAsString() : "Unavailable"),
        "Power Saving: " + PowerSavingText(engine),
        "",
        "Force cores:  " + ForceCoresText(engine.ForceCores()),
        "Restrictions: " + RestrictionsText(engine),
        "Enabled Products:" + ProductList(engine),
        "Pools:" + PoolList(engine),
        "Event Commands:" + EventCommandList(engine)};
    return JoinStrings(lines, "\n") + "\n\n";
}

}
