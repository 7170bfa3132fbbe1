#include <wx/intl.h>

#include <plonix/framenumbering.h>
#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/plonixapp.h>
#include <plonix/processnames.h>
#include <plonix/product.h>
#include <plonix/rendernames.h>
#include <wx/jobcommandmenu.h>
#include <wx/windowhelpers.h>
#include <wx/wxplonixmessagebox.h>
#include <wx/wxpstring.h>
#include <zelk/exception.h>
#include <zelk/log.h>
#include <zelk/optionsfile.h>

#include "charts/historyctrl.h"
#include "charts/unitframes.h"
#include "farm/engineinfo.h"
#include "farm/enginelist.h"
#include "farm/jobinfo.h"
#include "farm/mastersettings.h"
#include "farm/submission.h"
#include "farm/windows.h"
#include "jobs/poolquestion.h"
#include "lists/questions.h"

namespace plonix {
namespace {

/// The commands that the job's product offers in its history.
class ProductMenu : public JobCommandMenu {
public:
    using Run = std::function<void(const String& command, const String& item)>;

    explicit ProductMenu(Run run) : JobCommandMenu("History"), m_Run(std::move(run)) {}

private:
    bool Offers(const Command& command) const override
    {
        return !IsRestricted(command.GetRestrictionName());
    }
    void DoProcessCommand(const String& command, const String& item) override
    {
        m_Run(command, item);
    }

    const Run m_Run;
};

}

void HistoryCtrl::ShowMenu(const wxPoint& position)
{
    if (!m_Job)
        return;

    enum {
        k_ByWork = 1,
        k_ByEngine,
        k_LastRun,
        k_AllRuns,
        k_Requeue,
        k_CopyNote,
        k_Connect,
        k_History,
        k_Histogram,
        k_HeatMap,
        k_WorkChart
    };
    ProductMenu menu(
        [this](const String& command, const String& item) { RunProductCommand(command, item); });
    const bool selected = !GetSelection().empty();
    menu.Append(wxID_ANY, _("Group By:"))->Enable(false);
    menu.AppendCheckItem(k_ByWork, _("Group by Work"), _("Group the history by the work unit"))
        ->Check(m_GroupByWork);
    menu.AppendCheckItem(k_ByEngine, _("Group by Engine"), _("Group the history by the engine"))
        ->Check(!m_GroupByWork);
    menu.AppendSeparator();
    menu.Append(wxID_ANY, _("Show Work Time:"))->Enable(false);
    menu.AppendCheckItem(k_LastRun, _("Last Run Time"), _("View the time for the last work run"))
        ->Check(!m_UseTotalTime);
    menu.AppendCheckItem(k_AllRuns, _("Total Time for All Runs"),
                         _("View the total time for all work runs"))
        ->Check(m_UseTotalTime);
    menu.AppendSeparator();
    if (!IsRestricted("Submit Job"))
        menu.Append(k_Requeue, _("Requeue Selected Work"),
                    _("Create a new job with the selected work units"))
            ->Enable(selected);
    menu.Fill(m_Job->GetJob(), Command::ForHistory);
    menu.Append(k_CopyNote, _("Copy Note to Clipboard"),
                _("Copy the note text for the selected line to the system clipboard"))
        ->Enable(selected);
    menu.AppendSeparator();
    if (!IsRestricted("VNC"))
        menu.Append(k_Connect, _("VNC to the Engine"),
                    _("VNC to the Engine that worked on this work unit"))
            ->Enable(selected);
    if (!m_InWindow)
        menu.Append(k_History, _("Open History Window"), _("Open the history in a new window"));
    menu.Append(k_Histogram, _("Open Histogram Window"),
                _("Open the histogram for this job in a new window"));
    menu.Append(k_HeatMap, _("Open Heat Map Window"),
                _("Open the heat map for this job in a new window"));
    menu.Append(k_WorkChart, _("Open Work Chart Window"),
                _("Open the work chart for this job in a new window"));

    const std::shared_ptr<JobInfo> job = m_Job;
    const int chosen = GetBody()->GetPopupMenuSelectionFromUser(menu, position);
    if (m_Job != job) // the info pane has changed to another job while the menu was open
        return;
    try {
        switch (chosen) {
        case k_ByWork:
        case k_ByEngine: SetGroupByWork(chosen == k_ByWork); break;
        case k_LastRun:
        case k_AllRuns: SetUseTotalTime(chosen == k_AllRuns); break;
        case k_Requeue: RequeueSelectedWork(); break;
        case k_CopyNote: CopyNote(); break;
        case k_Connect:
            if (const wxDBTreeListItem* const item = GetCommandItem())
                VNCToEngine(EngineList::FindEngine(EngineOf(*item)), this);
            break;
        case k_History: OpenJobHistory(job); break;
        case k_Histogram: OpenJobChart(job, ChartKind::Histogram); break;
        case k_HeatMap: OpenJobChart(job, ChartKind::HeatMap); break;
        case k_WorkChart: OpenJobChart(job, ChartKind::WorkChart); break;
        default: menu.TryCommand(chosen); break;
        }
    } catch (const Exception& e) {
        wxPlonixMessageBox(_("The command failed:") + "\n\n" + ToWx(ReasonOf(e)),
                           /*key=*/String(), this);
    }
}

/// Returns the row that was selected last, for commands that need one. Null if none is selected.
const wxDBTreeListItem* HistoryCtrl::GetCommandItem() const
{
    if (const wxDBTreeListItem* const current = GetCurrentItem())
        return current;
    const vector<int> rows = GetSelection();
    return rows.empty() ? nullptr : ItemAtRow(rows.front());
}

void HistoryCtrl::CopyNote()
{
    const vector<int> rows = GetSelection();
    if (!rows.empty() && !wxCopyTextToClipboard(ToWx(GetDisplayText(rows.front(), k_NoteColumn))))
        LogWarning("Failed to copy text to clipboard");
}

void HistoryCtrl::RequeueSelectedWork()
{
    if (!ConfirmProducts(this))
        return;
    const Job& job = *m_Job->GetJob();
    FrameSet frames;
    for (const int row : GetSelection())
        frames.insert(GetUnitFrames(job, UnitOf(*ItemAtRow(row))));
    if (frames.empty())
        return LogInfo("The selected work has no frames to requeue");

    const std::shared_ptr<Job> copy = CreateRepeatedJob(job, frames);
    if (!copy)
        return LogInfo("The Job does not render the selected frames: " + frames.as_string());
    const bool submit = PlonixApp::GetOptions().GetValue("Configuration", "RequeueImmediate", true);
    if (submit && !ConfirmPools({copy}, this))
        return;
    LogStatus("Requeuing Job '" + copy->Name() + "' work: " + frames.as_string());
    if (submit)
        SubmitJob(copy);
    else
        OpenJobEditor(copy); // it keeps its creator and its images
}

/// The commands see a job with the name and the note of the row.
void HistoryCtrl::RunProductCommand(const String& command, const String& item)
{
    if (command == c_Output)
        return ViewOutput();

    for (const int row : GetSelection()) {
        const std::shared_ptr<Job> copy = SDuplicateJob(*m_Job->GetJob(), /*copyDistributor=*/true);
        copy->SetName(GetDisplayText(row, k_WorkColumn));
        copy->SetNote(GetDisplayText(row, k_NoteColumn));
        copy->ProcessCommand(command, const_cast<char*>(item.c_str()));
        if (command != c_ViewCommand)
            break;
    }
}

void HistoryCtrl::ViewOutput()
{
    const wxDBTreeListItem* const item = GetCommandItem();
    if (!item)
        return;
    const WorkRun& run = RunOf(*item);
    if (!run.LogID())
        return LogInfo("Item does not have an associated output ID");
    OpenRunOutput(m_Job, GetText(*item, k_WorkColumn), run.EngineID(), run.LogID(), run.Running());
}

}
