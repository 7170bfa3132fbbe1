#include "lists/worklistctrl.h"

#include <cmath>

#include <wx/event.h>
#include <wx/translation.h>

#include <plonix/job.h>
#include <wx/wxpstring.h>
#include <zelk/format.h>

#include "farm/engineinfo.h"
#include "farm/jobinfo.h"
#include "farm/worklist.h"

namespace plonix {
namespace {

constexpr int k_Elapsed = 2;
constexpr int k_ViewOutput = 13005; // the command of a double click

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

String FinishDisposition(const WorkInfo& work)
{
    switch (work.work->FinishDisposition()) {
    case -1: return FromWx(_("Let the Master decide"));
    case 0: return FromWx(_("Keep in the system"));
    case 1: return FromWx(_("Delete immediately"));
    default: return {};
    }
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
    {17, "Finish Disposition", FinishDisposition,
     [](const WorkInfo& work) { return SortKey(-work.work->FinishDisposition()); }},
};

constexpr int k_DefaultColumns[] = {0, 1, 2, 3, 4, 5};

/// The columns that read only the unit itself. The others also read its job or its engine.
constexpr int k_OwnColumns[] = {0, k_Elapsed, 4, 5, 7, 10, 11, 12, 13, 14, 15, 16, 17};

SortKey KeyOf(const WorkInfo& work, const wxDBListCtrl::ColumnHeader* header)
{
    if (!header)
        return {};
    if (header->m_Type == k_CustomColumn)
        return SortKey(work.work->FormatStringWithParameters(header->m_Custom));
    const Column<WorkInfo>* column = FindColumn(k_Columns, header->m_Type);
    return (column ? *column : k_Columns[0]).GetKey(work);
}

}

WorkListCtrl::WorkListCtrl(wxWindow* parent, int id, Filter filter)
    : ListCtrlBase(parent, id, /*name=*/{}, &WorkList::Changes()),
      m_Filter(std::move(filter))
{
    Bind(wxEVT_LIST_ITEM_ACTIVATED, &WorkListCtrl::OnActivated, this);
    LoadColumnInfo();
    Refill();
}

vector<ColumnType> WorkListCtrl::GetColumnTypes() const
{
    return ListTypes(k_Columns);
}

std::span<const int> WorkListCtrl::DefaultColumns() const
{
    return k_DefaultColumns;
}

vector<UID> WorkListCtrl::GetAllIDs() const
{
    vector<UID> ids;
    for (const WorkList::Work& work : WorkList::GetAllWork())
        ids.push_back(work->work->ID());
    return ids;
}

std::optional<RowOrder::Record> WorkListCtrl::Describe(const UID& id, const ColumnHeader* first,
                                                       const ColumnHeader* second) const
{
    const WorkList::Work work = WorkList::FindWork(id);
    if (!work)
        return {};
    return RowOrder::Record{.id = id, .first = KeyOf(*work, first), .second = KeyOf(*work, second)};
}

bool WorkListCtrl::PassesFilter(const UID& id) const
{
    const WorkList::Work work = WorkList::FindWork(id);
    return work && (!m_Filter || m_Filter(*work));
}

bool WorkListCtrl::HasDependentKeys(const ColumnHeader& column) const
{
    return std::ranges::find(k_OwnColumns, column.m_Type) == std::end(k_OwnColumns);
}

String WorkListCtrl::GetDisplayText(int row, int column) const
{
    const WorkList::Work work = m_Drawn ? m_Drawn : WorkList::FindWork(GetID(row));
    if (!work)
        return {};
    const ColumnHeader& header = GetColumn(column);
    if (header.m_Type == k_CustomColumn)
        return work->work->FormatStringWithParameters(header.m_Custom);
    const Column<WorkInfo>* found = FindColumn(k_Columns, header.m_Type);
    return found ? found->text(*work) : String();
}

void WorkListCtrl::PrepareToDraw(int row)
{
    m_Drawn = WorkList::FindWork(GetID(row));
}

void WorkListCtrl::CleanupAfterDraw(int)
{
    m_Drawn.reset();
}

void WorkListCtrl::OnTimer()
{
    ListCtrlBase::OnTimer();
    for (int column = 0; column < GetColumnCount(); column++) {
        if (GetColumnType(column) == k_Elapsed)
            return RedrawColumn(column);
    }
}

void WorkListCtrl::OnActivated(wxListEvent&)
{
    // The main window runs it after the click has been handled.
    AddPendingEvent(wxCommandEvent(wxEVT_MENU, k_ViewOutput));
}

}
