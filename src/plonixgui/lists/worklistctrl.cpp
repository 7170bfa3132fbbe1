#include "lists/worklistctrl.h"

#include <cmath>

#include <wx/event.h>

#include <plonix/job.h>
#include <plonix/secrets.h>
#include <zelk/format.h>

#include "farm/commands.h"
#include "farm/engineinfo.h"
#include "farm/jobinfo.h"
#include "farm/worklist.h"
#include "lists/joblistctrl.h"

namespace plonix {
namespace {

constexpr int k_Elapsed = 2;

String Elapsed(const WorkInfo& work)
{
    return work.Elapsed(Time::CurrentTime())
        .FormatDuration(Time::MinutesShort, Time::DaysShort, Time::SecondsShort, /*space=*/true,
                        /*width=*/2, /*fill=*/'0', /*limit=*/std::chrono::days(1000));
}

/// The order of the elapsed times, which does not change while time passes.
SortKey ElapsedKey(const WorkInfo& work)
{
    const Time start = work.start ? work.start : work.work->Created();
    return SortKey(-start.TotalMilliseconds());
}

String Progress(const WorkInfo& work)
{
    const float percent = work.job->GetJob()->PercentDone();
    return percent >= 99 && percent < 100 ? String("99%") : SFormat("%.0f%%", percent);
}

/// Engines also keep the location of the unit's output in this value.
String Note(const WorkInfo& work)
{
    const String note = work.work->Note();
    return note.StartsWith("Served Log: ") ? String() : note;
}

String UsageLimit(const WorkInfo& work)
{
    const int limit = work.work->UsageLimit();
    return SFormat("%d %s%s", std::abs(limit), limit < 0 ? "engine" : "work",
                   std::abs(limit) == 1 ? "" : "s");
}

/// Returns a function that shows a number of the unit.
template <auto getter>
String Decimal(const WorkInfo& work)
{
    return std::to_string((*work.work.*getter)());
}

template <auto getter>
SortKey Number(const WorkInfo& work)
{
    return SortKey((*work.work.*getter)());
}

constexpr Column<WorkInfo> k_Columns[] = {
    {0, "Work", [](const WorkInfo& work) { return work.work->Name(); }},
    {1, "Job", [](const WorkInfo& work) { return work.job->GetJob()->Name(); }},
    {k_Elapsed, "Elapsed", Elapsed, ElapsedKey},
    {3, "Engine", [](const WorkInfo& work) { return work.engine->Name(); },
     [](const WorkInfo& work) { return SortKey::IgnoringCase(work.engine->Name()); }},
    {4, "Pool", [](const WorkInfo& work) { return work.Pool(); }},
    {5, "Note", Note},
    {6, "Summary", [](const WorkInfo& work) { return work.job->Summary(); }},
    {7, "Priority", Decimal<&Job::Priority>, Number<&Job::Priority>},
    {8, "Progress", Progress,
     [](const WorkInfo& work) { return SortKey(work.job->GetJob()->PercentDone()); }},
    {9, "Status", [](const WorkInfo& work) { return work.job->Status(); }},
    {10, "Type", [](const WorkInfo& work) { return work.work->TypeString(); }},
    {11, "Creator", [](const WorkInfo& work) { return work.work->Creator(); }},
    {12, "Created",
     [](const WorkInfo& work) { return work.work->Created().Format(k_DateTimeNicer); },
     [](const WorkInfo& work) { return SortKey(work.work->Created().TotalMilliseconds()); }},
    {13, "Usage Limit", UsageLimit,
     [](const WorkInfo& work) {
         const int limit = work.work->UsageLimit();
         return SortKey(limit < 0 ? 1 : 0, std::abs(limit));
     },
     "UsageLimit"},
    {14, "CPUs", Decimal<&Job::CPUs>, Number<&Job::CPUs>},
    {15, "RAM", Decimal<&Job::RAM>, Number<&Job::RAM>},
    {16, "Staggering",
     [](const WorkInfo& work) {
         return work.work->FormatStringWithParameters(
             "Start $(StaggerCount) every $(StaggerStart) seconds");
     },
     [](const WorkInfo& work) {
         return SortKey(work.work->StaggerCount(), work.work->StaggerStart());
     }},
    {17, "Finish Disposition", [](const WorkInfo& work) { return DescribeFinish(*work.work); },
     [](const WorkInfo& work) { return SortKey(-work.work->FinishDisposition()); }},
};

constexpr int k_DefaultColumns[] = {0, 1, 2, 3, 4, 5};

/// The columns that read only the unit itself. The others also read its job or its engine.
constexpr int k_OwnColumns[] = {0, k_Elapsed, 4, 5, 7, 10, 11, 12, 13, 14, 15, 16, 17};

}

WorkListCtrl::WorkListCtrl(wxWindow* parent, int id, Filter filter)
    : RecordListCtrl(parent, id, /*name=*/{}, &WorkList::Changes(), k_Columns, std::move(filter))
{
    Bind(wxEVT_LIST_ITEM_ACTIVATED, &WorkListCtrl::OnActivated, this);
    LoadColumnInfo();
    Refill();
}

std::span<const int> WorkListCtrl::DefaultColumns() const
{
    return k_DefaultColumns;
}

WorkListCtrl::Records WorkListCtrl::GetAll() const
{
    Records records;
    for (const WorkList::Work& work : WorkList::GetAllWork())
        records.emplace_back(work->work->ID(), work);
    return records;
}

std::shared_ptr<WorkInfo> WorkListCtrl::Find(const UID& id) const
{
    return WorkList::FindWork(id);
}

String WorkListCtrl::Expand(const WorkInfo& work, const String& text) const
{
    return ExpandForDisplay(text, *work.work);
}

bool WorkListCtrl::HasDependentKeys(const ColumnHeader& column) const
{
    return std::ranges::find(k_OwnColumns, column.m_Type) == std::end(k_OwnColumns);
}

void WorkListCtrl::OnTimer()
{
    ListCtrlBase::OnTimer();
    if (const int column = FindColumnByType(k_Elapsed); column >= 0)
        RedrawColumn(column);
}

void WorkListCtrl::OnActivated(wxListEvent&)
{
    // The main window runs it after the click has been handled.
    AddPendingEvent(wxCommandEvent(wxEVT_MENU, k_ViewOutput));
}

}
