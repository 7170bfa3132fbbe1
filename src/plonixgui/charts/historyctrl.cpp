#include "charts/historyctrl.h"

#include <algorithm>
#include <chrono>

#include <wx/utils.h>
#include <wx/wupdlock.h>

#include <plonix/job.h>
#include <plonix/jobstatus.h>
#include <plonix/plonixapp.h>
#include <wx/sortarrows.h>
#include <zelk/format.h>
#include <zelk/optionsfile.h>

#include "farm/engineinfo.h"
#include "farm/enginelist.h"
#include "farm/jobinfo.h"

namespace plonix {
namespace {

constexpr const char* o_Section = "JobHistory";
constexpr const char* o_Columns = "Columns";
constexpr const char* o_SortColumn = "SortHistoryCol";
constexpr const char* o_Ascending = "SortHistoryAsc";
constexpr const char* o_UseTotalTime = "UseWorkTotalTime";
constexpr const char* o_GroupByWork = "GroupByWork";

constexpr const char* k_Span = "%03H:%02m:%02s";

String FormatTime(Time duration, Time::DisplayUnits from, Time::DisplayUnits lowest)
{
    return duration.FormatDuration(from, Time::DaysShort, lowest, /*space=*/true, /*width=*/2,
                                   /*fill=*/'0', std::chrono::days(1000));
}

String FormatMinutes(Time duration)
{
    return FormatTime(duration, Time::MinutesShort, Time::SecondsShort);
}

String Count(unsigned count, const char* one, const char* many)
{
    return SFormat("%u %s", count, count == 1 ? one : many);
}

ColorName ColorOf(const Job& job, int status)
{
    return job.IsFailed(status)                             ? ColorName::TextRed
        : job.IsFinished(status) && !job.IsCanceled(status) ? ColorName::TextBlue
        : status == JobStatus::InProgress                   ? ColorName::TextGreen
        : job.IsCanceled(status)                            ? ColorName::TextOrange
        : job.IsPaused(status)                              ? ColorName::TextGrey
                                                            : ColorName::Text;
}

/// The time of an engine that is still working grows.
Time TotalOf(const EngineWorkStats& engine, bool all)
{
    return (all ? engine.workTime : engine.finishTime)
        + (engine.runStart ? Time::CurrentTime() - engine.runStart : Time());
}

}

HistoryCtrl::HistoryCtrl(wxWindow* parent, bool inWindow)
    : wxDBTreeListCtrl(parent, wxID_ANY, /*style=*/0, /*extraHeight=*/10),
      m_InWindow(inWindow)
{
    OptionsFile& options = PlonixApp::GetOptions();
    m_SortColumn = std::clamp(options.GetValue(o_Section, o_SortColumn, 0), 0, k_ColumnCount - 1);
    m_Ascending = options.GetValue(o_Section, o_Ascending, false);
    m_UseTotalTime = options.GetValue(o_Section, o_UseTotalTime, true);
    m_GroupByWork = options.GetValue(o_Section, o_GroupByWork, true);

    for (const char* const label : {"Work", "Time", "Status", "Engine", "Note"})
        AddColumn(/*type=*/0, label);
    RestoreColumnSizes(o_Section, o_Columns);
    SetImageList(&SortArrows());
    ShowSortColumn();
    Bind(wxEVT_LIST_COL_CLICK, [this](wxListEvent& event) { SetSortColumn(event.GetColumn()); });
    Bind(wxEVT_LIST_COL_END_DRAG, [this](wxListEvent&) { SaveColumnSizes(o_Section, o_Columns); });
    Bind(wxEVT_LIST_ITEM_RIGHT_CLICK, [this](wxListEvent& event) { ShowMenu(event.GetPoint()); });
    GetBody()->Bind(wxEVT_LEFT_UP, [this](wxMouseEvent& event) {
        event.Skip();
        CallAfter([this] { SetToJob(m_Job); }); // what has changed since the button was pressed
    });
}

// Rows

void HistoryCtrl::SetToJob(const std::shared_ptr<JobInfo>& job)
{
    const wxWindowUpdateLocker freeze(this);
    const bool sameJob = job == m_Job;
    m_Job = job;
    if (!job)
        return Clear();

    const JobInfo::HistoryLog& log = job->GetHistoryLog();
    const bool replaced = log.version != m_Version;
    if (!sameJob || (replaced && !HistoryHasAllRows())) {
        if (sameJob)
            PushExpandState();
        Refill();
        PopExpandState(/*redraw=*/false);
        return SortRows();
    }
    if (!CanMoveRows() || (!replaced && m_ShownChanges == log.changedWork.size()))
        return Redraw();
    KeepVisibleRows([this] {
        ShowChanges();
        SortRows();
    });
}

void HistoryCtrl::ShowChanges()
{
    const JobInfo::HistoryLog& log = m_Job->GetHistoryLog();
    if (log.version != m_Version) {
        // After a refresh, the history usually is the same or longer.
        for (const auto& [name, unit] : History()) {
            for (const WorkRun& run : unit)
                UpdateRun(run.WorkID());
        }
    } else {
        for (size_t i = m_ShownChanges; i < log.changedWork.size(); i++)
            UpdateRun(log.changedWork[i]);
    }
    m_Version = log.version;
    m_ShownChanges = log.changedWork.size();
}

bool HistoryCtrl::CanMoveRows() const
{
    return !(GetBody()->HasCapture() && wxGetMouseState().LeftIsDown());
}

void HistoryCtrl::KeepVisibleRows(const std::function<void()>& change)
{
    const int position = GetScrollPos(wxVERTICAL);
    const int first = FirstVisibleItem();
    vector<const wxDBTreeListItem*> items;
    for (int row = first; position > 0 && row <= LastVisibleItem() && ItemAtRow(row); row++)
        items.push_back(ItemAtRow(row));
    change();
    if (items.empty())
        return;

    // A unit that has ended can move far away, but most rows move by the same distance.
    vector<int> distances;
    for (int i = 0; i < std::ssize(items); i++)
        distances.push_back(RowWithItem(items[i]) - (first + i));
    const auto middle = distances.begin() + std::ssize(distances) / 2;
    std::ranges::nth_element(distances, middle);
    SetScrollPos(wxVERTICAL, position + *middle * GetRowHeight());
}

/// Returns false if the tree is empty, or if the master has lost records that it shows.
bool HistoryCtrl::HistoryHasAllRows() const
{
    const auto hasRun = [this](const wxDBTreeListItem* run) {
        const size_t records = History().FindWork(RowOf(*run).id).ElementCount();
        return records > 0 && records >= run->ChildCount();
    };
    const auto hasAll = [&](const wxDBTreeListItem* top) {
        const bool found = RowOf(*top).kind == Row::Engine
            ? History().EngineStatistics(RowOf(*top).id).workCount > 0
            : History()[top->GetKey()] != History().end();
        return found && std::ranges::all_of(top->GetChildren(), hasRun);
    };
    const auto& tops = GetRoot()->GetChildren();
    return !tops.empty() && std::ranges::all_of(tops, hasAll);
}

void HistoryCtrl::Refill()
{
    Clear();
    m_Version = m_Job->GetHistoryLog().version;
    m_ShownChanges = m_Job->GetHistoryLog().changedWork.size();
    SetColumnLabel(k_TimeColumn, m_GroupByWork ? "Time" : "Total Time");
    SetColumnLabel(k_EngineColumn, m_GroupByWork ? "Engine" : "Average Time");

    if (m_GroupByWork) {
        for (const auto& [name, unit] : History())
            AddTop(name, {Row::Unit});
        return;
    }
    const UID* engine = nullptr;
    for (auto entry = History().ebegin(); entry != History().eend(); ++entry) {
        if (engine && *engine == entry->engine)
            continue;
        engine = &entry->engine;
        AddTop(engine->ToString(), {Row::Engine, *engine});
    }
}

void HistoryCtrl::DoClear()
{
    m_Rows.clear();
    wxDBTreeListCtrl::DoClear();
}

wxDBTreeListItem HistoryCtrl::NewItem(const String& key, const Row& row, wxDBTreeListItem* parent)
{
    static const auto getText = [](const wxDBTreeListCtrl& tree, const wxDBTreeListItem& item,
                                   int column) {
        return static_cast<const HistoryCtrl&>(tree).GetText(item, column);
    };

    wxDBTreeListItem item(key, getText, /*color=*/{}, parent);
    item.SetData(m_Rows.size());
    m_Rows.push_back(row);
    return item;
}

/// Adds a row whose runs are added when the user expands it.
void HistoryCtrl::AddTop(const String& key, const Row& row)
{
    wxDBTreeListItem item = NewItem(key, row, /*parent=*/nullptr);
    item.Expand(false);
    item.DeferChildren();
    AppendItem(std::move(item));
}

void HistoryCtrl::AddRun(wxDBTreeListItem* parent, const WorkRun& run, bool expand,
                         const wxDBTreeListItem::Order& order)
{
    const UID& id = run.WorkID();
    wxDBTreeListItem item = NewItem(id.ToString(), {Row::Run, id}, parent);
    item.Expand(expand);
    item.DeferChildren(run.ElementCount());
    if (order)
        InsertItem(std::move(item), order);
    else
        AppendItem(std::move(item));
}

/// Adds the records that the row of a run lacks.
void HistoryCtrl::AddRecords(wxDBTreeListItem& item, const WorkRun& run)
{
    for (size_t i = item.ChildCount(); i < run.ElementCount(); i++)
        AppendItem(NewItem(std::to_string(i), {Row::Record, run.WorkID(), i}, &item));
}

void HistoryCtrl::AddChildren(wxDBTreeListItem& item)
{
    switch (RowOf(item).kind) {
    case Row::Unit:
        if (const auto unit = History()[item.GetKey()]; unit != History().end()) {
            for (const WorkRun& run : unit->second)
                AddRun(&item, run, /*expand=*/&run == &unit->second.LastRun());
        }
        break;
    case Row::Engine: AddRunsOf(item); break;
    case Row::Run: AddRecords(item, RunOf(item)); break;
    case Row::Record: break;
    }
}

/// Adds the runs in the order of their units.
void HistoryCtrl::AddRunsOf(wxDBTreeListItem& engine)
{
    vector<const JobHistory::WorkIndex*> runs;
    for (auto entry = History().ebegin(); entry != History().eend(); ++entry) {
        if (entry->engine == RowOf(engine).id)
            runs.push_back(&*entry);
    }
    std::ranges::stable_sort(runs, {}, &JobHistory::WorkIndex::name);
    for (const JobHistory::WorkIndex* const entry : runs)
        AddRun(&engine, History().FindWork(entry->work), /*expand=*/false);
}

/// Adds the rows for what is new in a run.
void HistoryCtrl::UpdateRun(const UID& work)
{
    const JobHistory::WorkIndex& entry = History().FindWorkIndex(work);
    const String key = m_GroupByWork ? entry.name : entry.engine.ToString();
    wxDBTreeListItem* const top = GetRoot()->FindChild(key);
    if (!top) {
        AddTop(key, m_GroupByWork ? Row{Row::Unit} : Row{Row::Engine, entry.engine});
        return;
    }
    if (top->HasDeferredChildren())
        return;
    const WorkRun& run = History().FindWork(work);
    if (wxDBTreeListItem* const item = top->FindChild(work.ToString())) {
        if (item->HasDeferredChildren())
            SetDeferredCount(*item, run.ElementCount());
        else
            AddRecords(*item, run);
        return;
    }

    const auto byUnit = [&](const wxDBTreeListItem&, const wxDBTreeListItem& other) {
        return entry.name < UnitOf(other);
    };
    AddRun(top, run, /*expand=*/m_GroupByWork, m_GroupByWork ? wxDBTreeListItem::Order() : byUnit);
}

// What the rows show

const JobHistory& HistoryCtrl::History() const
{
    return m_Job->History();
}

const WorkRun& HistoryCtrl::RunOf(const wxDBTreeListItem& item) const
{
    const Row& row = RowOf(item);
    if (row.kind != Row::Unit)
        return History().FindWork(row.id); // finds nothing for an engine
    const auto unit = History()[item.GetKey()];
    return unit == History().end() ? WorkRun::Null : unit->second.LastRun();
}

const UID& HistoryCtrl::EngineOf(const wxDBTreeListItem& item) const
{
    const Row& row = RowOf(item);
    return row.kind == Row::Engine ? row.id : RunOf(item).EngineID();
}

String HistoryCtrl::UnitOf(const wxDBTreeListItem& item) const
{
    const Row& row = RowOf(item);
    return row.kind == Row::Unit ? item.GetKey() : History().FindWorkIndex(row.id).name;
}

String HistoryCtrl::GetText(const wxDBTreeListItem& item, int column) const
{
    const Row& row = RowOf(item);
    switch (row.kind) {
    case Row::Unit: return GetUnitText(item.GetKey(), column);
    case Row::Engine: return GetEngineText(row.id, column);
    case Row::Run: return GetRunText(item, column);
    case Row::Record: return GetRecordText(row, column);
    }
    return {};
}

String HistoryCtrl::GetUnitText(const String& name, int column) const
{
    const auto unit = History()[name];
    if (unit == History().end() || unit->second.Tries() == 0)
        return {};
    const WorkRun& last = unit->second.LastRun();
    switch (column) {
    case k_WorkColumn: return name;
    case k_TimeColumn:
        return FormatMinutes(m_UseTotalTime ? unit->second.TotalTime() : last.RunTime());
    case k_StatusColumn:
        return m_Job->GetJob()->StatusAsString(last.LastStatus()) + " ("
            + Count(unit->second.Tries(), "try", "tries") + ")";
    case k_EngineColumn: return GetEngineName(last.EngineID());
    case k_NoteColumn: return last.LastNote();
    default: return {};
    }
}

String HistoryCtrl::GetRunText(const wxDBTreeListItem& item, int column) const
{
    const WorkRun& run = RunOf(item);
    const JobHistory::WorkIndex& entry = History().FindWorkIndex(run.WorkID());
    switch (column) {
    case k_WorkColumn:
        return m_GroupByWork ? SFormat("Run %zu", entry.run + 1)
                             : entry.name + SFormat(" - Run %zu", entry.run + 1);
    case k_TimeColumn: return FormatMinutes(run.RunTime());
    case k_StatusColumn: return m_Job->GetJob()->StatusAsString(run.LastStatus());
    case k_EngineColumn: return m_GroupByWork ? GetEngineName(run.EngineID()) : String();
    case k_NoteColumn: return run.LastNote();
    default: return {};
    }
}

String HistoryCtrl::GetRecordText(const Row& row, int column) const
{
    const WorkRun& run = History().FindWork(row.id);
    if (row.index >= run.ElementCount())
        return {};
    const WorkHistoryElement& record = run[row.index];
    if (column == k_NoteColumn)
        return record.Note();
    if (record.Status() == JobStatus::Changed) { // only a new note
        const Time start = run.StartTime() ? run.StartTime() : run.AssignedTime();
        return column == k_TimeColumn
            ? FormatTime(record.At() - start, Time::SecondsShort, Time::MillisecondsShort)
            : String();
    }
    switch (column) {
    case k_WorkColumn: return record.At().Format(k_ShortDate);
    case k_TimeColumn: return record.At().Format(k_DefaultTime);
    case k_StatusColumn: return m_Job->GetJob()->StatusAsString(record.Status());
    case k_EngineColumn: return GetEngineName(run.EngineID());
    default: return {};
    }
}

String HistoryCtrl::GetEngineText(const UID& engine, int column) const
{
    const EngineWorkStats& work = History().EngineStatistics(engine);
    switch (column) {
    case k_WorkColumn: return GetEngineName(engine);
    case k_TimeColumn: return TotalOf(work, m_UseTotalTime).FormatSpan(k_Span);
    case k_StatusColumn:
        return Count(work.workCount, "task", "tasks") + SFormat(" %u finished", work.finishedCount);
    case k_EngineColumn: {
        const Time average = AverageTimeOf(engine);
        return average ? average.FormatSpan(k_Span) : String();
    }
    case k_NoteColumn: {
        const std::shared_ptr<EngineInfo> info = EngineList::FindEngine(engine);
        return info ? info->Note() : String();
    }
    default: return {};
    }
}

/// Zero as long as the engine has not ended any run.
Time HistoryCtrl::AverageTimeOf(const UID& engine) const
{
    return m_UseTotalTime ? History().AverageWork(engine)
                          : History().EngineStatistics(engine).AverageFinish();
}

wxColour HistoryCtrl::GetRowColor(int row) const
{
    const wxDBTreeListItem* const item = ItemAtRow(row);
    return item ? GetColor(*item) : wxDBTreeListCtrl::GetRowColor(row);
}

wxColour HistoryCtrl::GetColor(const wxDBTreeListItem& item) const
{
    const Row& row = RowOf(item);
    const Job& job = *m_Job->GetJob();
    if (row.kind == Row::Engine) {
        return wxpGetColor(History().EngineStatistics(row.id).runStart ? ColorName::TextGreen
                                                                       : ColorName::Text);
    }
    const WorkRun& run = RunOf(item);
    const bool isRecord = row.kind == Row::Record && row.index < run.ElementCount();
    return wxpGetColor(ColorOf(job, isRecord ? run[row.index].Status() : run.LastStatus()));
}

// Sorting

HistoryCtrl::SortKey HistoryCtrl::GetSortKey(const wxDBTreeListItem& item) const
{
    const auto milliseconds = [](Time time) {
        return static_cast<double>(time.TotalMilliseconds());
    };
    const auto text = [&] { return SortKey{.text = GetText(item, m_SortColumn).MakeLower()}; };
    if (RowOf(item).kind == Row::Engine) {
        const EngineWorkStats& work = History().EngineStatistics(RowOf(item).id);
        switch (m_SortColumn) {
        case k_TimeColumn: return {milliseconds(TotalOf(work, m_UseTotalTime))};
        case k_StatusColumn: return {work.workCount + work.finishedCount / 1e6};
        case k_EngineColumn: return {milliseconds(AverageTimeOf(RowOf(item).id))};
        default: return text();
        }
    }

    const auto unit = History()[item.GetKey()];
    if (unit == History().end() || unit->second.Tries() == 0)
        return {-1};
    const WorkRun& last = unit->second.LastRun();
    switch (m_SortColumn) {
    case k_TimeColumn:
        return {milliseconds(m_UseTotalTime ? unit->second.TotalTime() : last.RunTime())};
    case k_StatusColumn: return {last.LastStatus() + unit->second.Tries() / 1e6};
    default: return text();
    }
}

void HistoryCtrl::SortRows()
{
    vector<SortKey> keys;
    keys.reserve(GetRoot()->ChildCount());
    for (const wxDBTreeListItem* const item : GetRoot()->GetChildren()) {
        m_Rows[item->GetData()].index = keys.size();
        keys.push_back(GetSortKey(*item));
    }
    Sort([&](const wxDBTreeListItem& a, const wxDBTreeListItem& b) {
        const SortKey& first = keys[RowOf(m_Ascending ? a : b).index];
        const SortKey& second = keys[RowOf(m_Ascending ? b : a).index];
        return std::tie(first.number, first.text) < std::tie(second.number, second.text);
    });
}

void HistoryCtrl::SetSortColumn(int column)
{
    SetColumnImage(m_SortColumn, k_NoArrow);
    m_Ascending = column != m_SortColumn || !m_Ascending;
    m_SortColumn = column;
    ShowSortColumn();
    if (m_Job)
        SortRows();

    OptionsFile& options = PlonixApp::GetOptions();
    const OptionsFile::PauseAutoWrite pause(options);
    options.SetValue(o_Section, o_SortColumn, m_SortColumn);
    options.SetValue(o_Section, o_Ascending, m_Ascending);
}

void HistoryCtrl::ShowSortColumn()
{
    SetHighlightColumn(m_SortColumn);
    SetColumnImage(m_SortColumn, m_Ascending ? k_Ascending : k_Descending);
}

void HistoryCtrl::UpdateActiveTimes()
{
    const Time now = Time::CurrentTime();
    if (!m_Job || now < m_NextTimeUpdate)
        return;
    m_NextTimeUpdate = now + std::chrono::milliseconds(950);
    if (m_SortColumn == k_TimeColumn && CanMoveRows())
        KeepVisibleRows([this] { SortRows(); });
    else
        Redraw();
}

// Options

void HistoryCtrl::SetGroupByWork(bool group)
{
    m_GroupByWork = group;
    PlonixApp::GetOptions().SetValue(o_Section, o_GroupByWork, group);
    const std::shared_ptr<JobInfo> job = std::exchange(m_Job, nullptr);
    SetToJob(job);
}

void HistoryCtrl::SetUseTotalTime(bool use)
{
    m_UseTotalTime = use;
    PlonixApp::GetOptions().SetValue(o_Section, o_UseTotalTime, use);
    if (m_Job)
        SortRows();
}

}
