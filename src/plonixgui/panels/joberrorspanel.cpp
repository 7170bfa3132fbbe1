#include "panels/joberrorspanel.h"

#include <algorithm>
#include <optional>

#include <wx/intl.h>
#include <wx/menu.h>
#include <wx/sizer.h>

#include <plonix/job.h>
#include <plonix/plonixapp.h>
#include <wx/listfilter.h>
#include <wx/sortarrows.h>
#include <wx/windowhelpers.h>
#include <wx/wxdblistctrl.h>
#include <wx/wxplonixmessagebox.h>
#include <wx/wxpstring.h>
#include <zelk/optionsfile.h>

#include "farm/engineinfo.h"
#include "farm/enginelist.h"
#include "farm/mastersettings.h"
#include "farm/windows.h"
#include "lists/filterrow.h"

namespace plonix {
namespace {

constexpr const char* o_Section = "JobErrorsInfoPanel";
// "Columns" and "Sort" belong to earlier versions, which had the columns in another order.
constexpr const char* o_Columns = "ColumnWidths";
constexpr const char* o_Sort = "SortColumn";

/// A try that did not succeed.
struct FailedRun {
    String unit;
    Time time;
    int status;
    String engineName;
    UID engine;
    String note;
    UID log;
    UID work;
};

struct Column {
    const char* label;
    int width;
    String (*text)(const Job& job, const FailedRun& run);
    bool (*isBefore)(const FailedRun& a, const FailedRun& b);
};

template <auto field>
bool Compare(const FailedRun& a, const FailedRun& b)
{
    return a.*field < b.*field;
}

constexpr Column k_Columns[] = {
    {"Work", 100, [](const Job&, const FailedRun& run) { return run.unit; },
     Compare<&FailedRun::unit>},
    {"Note", 400, [](const Job&, const FailedRun& run) { return run.note; },
     Compare<&FailedRun::note>},
    {"Time", 180, [](const Job&, const FailedRun& run) { return run.time.Format(); },
     Compare<&FailedRun::time>},
    {"Status", 150,
     [](const Job& job, const FailedRun& run) { return job.StatusAsString(run.status); },
     Compare<&FailedRun::status>},
    {"Engine", 150, [](const Job&, const FailedRun& run) { return run.engineName; },
     Compare<&FailedRun::engineName>},
};

}

class JobErrorsPanel::ErrorList : public wxDBListCtrl {
public:
    explicit ErrorList(wxWindow* parent)
        : wxDBListCtrl(parent, wxID_ANY, k_SingleSelection),
          m_Sort(PlonixApp::GetOptions().GetValue(o_Section, o_Sort, 0))
    {
        for (const Column& column : k_Columns)
            AddColumn(/*type=*/0, FromWx(wxGetTranslation(column.label)), column.width);
        SetImageList(&SortArrows());
        RestoreColumnSizes(o_Section, o_Columns);
        if (std::abs(m_Sort) > static_cast<int>(std::size(k_Columns)))
            m_Sort = 0;

        Bind(wxEVT_LIST_COL_CLICK, [this](wxListEvent& event) { SortBy(event.GetColumn()); });
        Bind(wxEVT_LIST_COL_END_DRAG,
             [this](wxListEvent&) { SaveColumnSizes(o_Section, o_Columns); });
        Bind(wxEVT_LIST_ITEM_SELECTED, [this](wxListEvent& event) { SelectRow(event.GetIndex()); });
        Bind(wxEVT_LIST_ITEM_DESELECTED, [this](wxListEvent&) { SelectRow(-1); });
        Bind(wxEVT_LIST_ITEM_ACTIVATED, [this](wxListEvent& event) {
            if (event.GetIndex() >= 0)
                ShowOutput(m_Job, m_Runs[event.GetIndex()]);
        });
        Bind(wxEVT_LIST_ITEM_RIGHT_CLICK, [this](wxListEvent& event) {
            SelectRow(event.GetIndex());
            ShowMenu(event.GetPoint());
        });
    }

    void SetWords(const vector<String>& words)
    {
        m_Words = words;
        SetJob(m_Job);
    }

    /// Keeps the selected row and the scroll position if it is the same job.
    void SetJob(const std::shared_ptr<JobInfo>& job)
    {
        const std::optional<UID> selected =
            m_Selected >= 0 ? std::optional(m_Runs[m_Selected].work) : std::nullopt;
        if (job != m_Job)
            SetScrollPos(wxVERTICAL, 0);
        m_Job = job;
        m_Runs = job ? CollectRuns() : vector<FailedRun>();
        Sort();

        const auto found = std::ranges::find(m_Runs, selected, &FailedRun::work);
        m_Selected = found == m_Runs.end() ? -1 : static_cast<int>(found - m_Runs.begin());
        SetLastSelect(m_Selected);
        SetItemCount(static_cast<int>(m_Runs.size()));
        Redraw();
    }

    bool IsRowSelected(int row) const override { return row == m_Selected; }
    std::vector<int> GetSelection() const override
    {
        return m_Selected < 0 ? std::vector<int>() : std::vector<int>{m_Selected};
    }

    String GetDisplayText(int row, int column) const override
    {
        return k_Columns[column].text(*m_Job->GetJob(), m_Runs[row]);
    }

protected:
    wxColour GetRowColor(int row) const override
    {
        return wxpGetColor(m_Job->GetJob()->IsFailed(m_Runs[row].status) ? ColorName::TextRed
                                                                         : ColorName::TextOrange);
    }

private:
    vector<FailedRun> CollectRuns() const
    {
        vector<FailedRun> runs;
        const Job& job = *m_Job->GetJob();
        for (const auto& [unit, history] : m_Job->History()) {
            for (size_t i = 0; i < history.Tries(); i++) {
                const WorkRun& run = history[i];
                const int status = run.LastStatus();
                if (!job.IsFailed(status) && !job.IsCanceled(status))
                    continue;
                FailedRun failed{.unit = unit,
                                 .time = run.LastElementTime(),
                                 .status = status,
                                 .engineName = GetEngineName(run.EngineID()),
                                 .engine = run.EngineID(),
                                 .note = run.LastNote(),
                                 .log = run.LogID(),
                                 .work = run.WorkID()};
                if (ListItemPassesFilter({failed.unit, failed.engineName, failed.note}, m_Words))
                    runs.push_back(std::move(failed));
            }
        }
        return runs;
    }

    /// The sort value is the number of the column, from 1 on, and negative for a descending order.
    void Sort()
    {
        if (m_Sort == 0)
            return;
        const int column = std::abs(m_Sort) - 1;
        const auto isBefore = k_Columns[column].isBefore;
        if (m_Sort > 0)
            std::ranges::stable_sort(m_Runs, isBefore);
        else
            std::ranges::stable_sort(
                m_Runs, [isBefore](const auto& a, const auto& b) { return isBefore(b, a); });
        SetColumnImage(column, m_Sort > 0 ? k_Ascending : k_Descending);
        SetHighlightColumn(column);
    }

    void SortBy(int column)
    {
        if (m_Sort != 0)
            SetColumnImage(std::abs(m_Sort) - 1, k_NoArrow);
        m_Sort = std::abs(m_Sort) == column + 1 ? -m_Sort : column + 1;
        PlonixApp::GetOptions().SetValue(o_Section, o_Sort, m_Sort);
        SetJob(m_Job);
    }

    void SelectRow(int row)
    {
        m_Selected = row;
        Redraw();
    }

    void ShowMenu(const wxPoint& position)
    {
        enum { k_CopyNote = 1, k_ViewOutput, k_Connect, k_ShowHistory };
        wxMenu menu;
        menu.Append(k_CopyNote, _("Copy Note to Clipboard"))->Enable(m_Selected >= 0);
        menu.Append(k_ViewOutput, _("View Process Output"))
            ->Enable(m_Selected >= 0 && m_Runs[m_Selected].log);
        if (!IsRestricted("VNC"))
            menu.Append(k_Connect, _("Remote Connect to Engine"))->Enable(m_Selected >= 0);
        menu.AppendSeparator();
        menu.Append(k_ShowHistory, _("Open Full Job History"));

        // The rows can change while the menu is open.
        const std::shared_ptr<JobInfo> job = m_Job;
        const FailedRun run = m_Selected >= 0 ? m_Runs[m_Selected] : FailedRun();
        switch (GetBody()->GetPopupMenuSelectionFromUser(menu, position)) {
        case k_CopyNote: wxCopyTextToClipboard(ToWx(run.note)); break;
        case k_ViewOutput: ShowOutput(job, run); break;
        case k_Connect: VNCToEngine(EngineList::FindEngine(run.engine), this); break;
        case k_ShowHistory: OpenJobHistory(job); break;
        default: break;
        }
    }

    static void ShowOutput(const std::shared_ptr<JobInfo>& job, const FailedRun& run)
    {
        // A unit that fails before its process starts has no output.
        if (!run.log)
            return OpenReport(ToWx(job->GetJob()->Name() + ": " + run.unit), run.note);
        OpenRunOutput(job, run.unit, run.engine, run.log, /*isRunning=*/false);
    }

    std::shared_ptr<JobInfo> m_Job;
    vector<String> m_Words;
    vector<FailedRun> m_Runs; // one for each row
    int m_Sort;
    int m_Selected = -1;
};

JobErrorsPanel::JobErrorsPanel(wxWindow* parent) : RecordPanel(parent), m_List(new ErrorList(this))
{
    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(NewFilterRow(this,
                            _("Type here to filter the list below by looking for the term typed in "
                              "the work name, note, or the engine name. Multiple search terms can "
                              "be separated with spaces. All terms supplied must be found for the "
                              "item to be displayed."),
                            [this](const vector<String>& words) { m_List->SetWords(words); }),
               wxSizerFlags().Expand().Border());
    sizer->Add(m_List, wxSizerFlags(1).Expand().Border(wxLEFT | wxRIGHT | wxBOTTOM));
    SetSizer(sizer);
}

void JobErrorsPanel::SetJob(const std::shared_ptr<JobInfo>& job)
{
    if (SetTo(job))
        m_History = HistoryHold(); // until the new job's errors are looked at
}

void JobErrorsPanel::DoHide()
{
    SetJob(nullptr);
    RecordPanel::DoHide();
}

void JobErrorsPanel::OnUpdate()
{
    m_History.MoveTo(Watched());
    m_List->SetJob(Watched());
}

}
