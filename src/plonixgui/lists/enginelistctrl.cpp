#include "lists/enginelistctrl.h"

#include <wx/event.h>

#include <plonix/failures.h>
#include <wx/wxpdrawing.h>
#include <zelk/format.h>
#include <zelk/platform.h>

#include "farm/commands.h"
#include "farm/engineinfo.h"
#include "farm/enginelist.h"

namespace plonix {
namespace {

constexpr int k_Uptime = 1;

/// The timer of the list calls every 250 ms.
constexpr int k_TicksPerUptime = 30;
constexpr int k_TicksPerRefill = 240;

bool IsAsleep(const Engine& engine)
{
    return !engine.Online() && engine.Status() == Engine::k_Asleep;
}

String Uptime(const EngineInfo& engine)
{
    if (!engine.Online() && !IsAsleep(engine))
        return {};
    Time uptime = Time::CurrentTime() - engine.StartTime();
    if (uptime < Time() && uptime > Time(-std::chrono::minutes(1)))
        uptime = Time(); // the clocks of two machines differ
    return uptime.FormatDuration(Time::Minutes, Time::Days, Time::Minutes, /*space=*/true,
                                 /*width=*/0, /*fill=*/'0', /*limit=*/std::chrono::days(1000));
}

/// Offline engines come first, then those that are asleep, then the others.
SortKey UptimeKey(const EngineInfo& engine)
{
    const int64 start = engine.StartTime().TotalMilliseconds();
    if (engine.Online())
        return SortKey(2, -start);
    return IsAsleep(engine) ? SortKey(1, start) : SortKey(0);
}

/// The less an engine does for the farm, the earlier it comes.
SortKey StatusKey(const EngineInfo& engine)
{
    if (!engine.Online())
        return SortKey(IsAsleep(engine) ? 1 : 0);

    const int work = std::abs(engine.RunningWork());
    if (!engine.Enabled())
        return SortKey(2, work);
    const bool restricted = engine.IsRestricted(Time::CurrentTime());
    const int rank = (work > 0 ? 5 : 3) + (restricted ? 0 : 1);
    return SortKey(rank, work, restricted ? engine.RestrictedCores() : 0);
}

SortKey FailuresKey(const EngineInfo& engine)
{
    const Failures::EngineCounts counts = Failures::EngineFailureCounts(engine.ID());
    return SortKey(counts.failures, counts.jobs, counts.types);
}

unsigned int UsedCores(const EngineInfo& engine)
{
    return engine.UseCPUsAtTime(Time::CurrentTime());
}

template <auto getter>
String Text(const EngineInfo& engine)
{
    return (engine.*getter)();
}

template <auto getter>
SortKey NoCase(const EngineInfo& engine)
{
    return SortKey::IgnoringCase((engine.*getter)());
}

constexpr Column<EngineInfo> k_Columns[] = {
    {0, "Name", Text<&Engine::Name>, NoCase<&Engine::Name>},
    {k_Uptime, "Uptime", Uptime, UptimeKey},
    {2, "Status", [](const EngineInfo& engine) { return engine.StatusString(Time::CurrentTime()); },
     StatusKey},
    {3, "Errors", Text<&EngineInfo::DisplayFailures>, FailuresKey, /*menuLabel=*/nullptr,
     /*width=*/220},
    {4, "Platform", Text<&Engine::PlatformName>, NoCase<&Engine::PlatformName>},
    {5, "Note", Text<&Engine::Note>},
    {6, "ID", [](const EngineInfo& engine) { return engine.ID().ToString(); }},
    {7, "Enabled",
     [](const EngineInfo& engine) { return String(engine.Enabled() ? "Enabled" : "Disabled"); }},
    {8, "Start Time", [](const EngineInfo& engine) { return engine.StartTime().Format(); }},
    {9, "Max Cores", [](const EngineInfo& engine) { return SFormat("%u", engine.MaxCores()); },
     [](const EngineInfo& engine) { return SortKey(-double(engine.MaxCores())); }},
    {10, "Use Cores", [](const EngineInfo& engine) { return SFormat("%u", UsedCores(engine)); },
     [](const EngineInfo& engine) { return SortKey(-double(UsedCores(engine))); }},
    {11, "Operating System", Text<&Engine::OperatingSystem>, NoCase<&Engine::OperatingSystem>},
    {12, "Hardware", Text<&Engine::Hardware>, NoCase<&Engine::Hardware>},
    {13, "Memory", Text<&Engine::Memory>, NoCase<&Engine::Memory>},
    {14, "Version", [](const EngineInfo& engine) { return VER_STRING(engine.Version()); }},
    {15, "Priority", [](const EngineInfo& engine) { return SFormat("%d", engine.Priority()); },
     [](const EngineInfo& engine) { return SortKey(-engine.Priority()); }},
    {16, "Restrictions", Text<&EngineInfo::Restrictions>, NoCase<&EngineInfo::Restrictions>},
};

constexpr int k_DefaultColumns[] = {0, 1, 2, 3, 4, 5};

}

EngineListCtrl::EngineListCtrl(wxWindow* parent, int id, Filter filter)
    : RecordListCtrl(parent, id, /*name=*/{}, &EngineList::Changes(), k_Columns, std::move(filter))
{
    Bind(wxEVT_LIST_ITEM_ACTIVATED, &EngineListCtrl::OnActivated, this);
    LoadColumnInfo();
    Refill();
}

std::span<const int> EngineListCtrl::DefaultColumns() const
{
    return k_DefaultColumns;
}

EngineListCtrl::Records EngineListCtrl::GetAll() const
{
    const EngineList::Engines& engines = EngineList::GetAllEngines();
    return {engines.begin(), engines.end()};
}

std::shared_ptr<EngineInfo> EngineListCtrl::Find(const UID& id) const
{
    return EngineList::FindEngine(id);
}

wxColour EngineListCtrl::GetRowColor(int row) const
{
    if (!Drawn())
        return ListCtrlBase::GetRowColor(row);

    const int work = Drawn()->RunningWork();
    const bool restricted = Drawn()->IsRestricted(Time::CurrentTime());
    if (work > 0)
        return wxpGetColor(restricted ? ColorName::TextDarkViolet : ColorName::TextGreen);
    if (work < 0)
        return wxpGetColor(ColorName::TextYellow);
    if (IsAsleep(*Drawn()))
        return wxpGetColor(ColorName::TextDarkCyan);
    if (!Drawn()->Online())
        return wxpGetColor(ColorName::TextGrey);
    if (!Drawn()->Enabled())
        return wxpGetColor(ColorName::TextBlue);
    return restricted ? wxpGetColor(ColorName::TextIndigo) : ListCtrlBase::GetRowColor(row);
}

wxColour EngineListCtrl::GetRowBGColor(int row) const
{
    const wxColour color = ListCtrlBase::GetRowBGColor(row);
    const bool hasFailed = Failures::EngineFailureCounts(GetID(row)).failures > 0;
    return hasFailed ? Blend(color, *wxRED, 0.1) : color;
}

void EngineListCtrl::OnTimer()
{
    if (++m_Ticks >= k_TicksPerRefill && CanMoveRows()) {
        m_Ticks = 0;
        Refill();
    } else {
        ListCtrlBase::OnTimer();
    }

    if (m_Ticks % k_TicksPerUptime != 0 || GetItemCount() == 0)
        return;
    if (const int column = FindColumnByType(k_Uptime); column >= 0)
        RedrawColumn(column);
}

void EngineListCtrl::OnActivated(wxListEvent&)
{
    // The main window runs it after the click has been handled.
    AddPendingEvent(wxCommandEvent(wxEVT_MENU, k_ConnectViewer));
}

}
