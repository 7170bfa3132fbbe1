#include <wx/intl.h>

#include <plonix/distributornames.h>
#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/jobstatus.h>
#include <plonix/plonixapp.h>
#include <plonix/processnames.h>
#include <plonix/product.h>
#include <plonix/rendernames.h>
#include <wx/jobcommandmenu.h>
#include <wx/windowhelpers.h>
#include <wx/wxpstring.h>
#include <zelk/log.h>
#include <zelk/optionsfile.h>

#include "charts/historyctrl.h"
#include "charts/unitframes.h"
#include "farm/engineinfo.h"
#include "farm/enginelist.h"
#include "farm/jobinfo.h"
#include "farm/submission.h"
#include "farm/windows.h"

namespace plonix {
namespace {

/// The commands that the job's product offers in its history.
class ProductMenu : public JobCommandMenu {
public:
    using Run = std::function<void(const String& command, const String& item)>;

    explicit ProductMenu(Run run) : JobCommandMenu("History"), m_Run(std::move(run)) {}

private:
    void DoProcessCommand(const String& command, const String& item) override
    {
        m_Run(command, item);
    }

    const Run m_Run;
};

}

void HistoryCtrl::ShowMenu()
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
    menu.AppendCheckItem(k_ByWork, _("Group by Work"))->Check(m_GroupByWork);
    menu.AppendCheckItem(k_ByEngine, _("Group by Engine"))->Check(!m_GroupByWork);
    menu.AppendSeparator();
    menu.Append(wxID_ANY, _("Show Work Time:"))->Enable(false);
    menu.AppendCheckItem(k_LastRun, _("Last Run Time"))->Check(!m_UseTotalTime);
    menu.AppendCheckItem(k_AllRuns, _("Total Time for All Runs"))->Check(m_UseTotalTime);
    menu.AppendSeparator();
    menu.Append(k_Requeue, _("Requeue Selected Work"))->Enable(selected);
    menu.Append(k_CopyNote, _("Copy Note to Clipboard"))->Enable(selected);
    menu.Append(k_Connect, _("VNC to the Engine"))->Enable(selected);
    menu.AppendSeparator();
    menu.Append(k_History, _("Open History Window"));
    menu.Append(k_Histogram, _("Open Histogram Window"));
    menu.Append(k_HeatMap, _("Open Heat Map Window"));
    menu.Append(k_WorkChart, _("Open Work Chart Window"));
    menu.Fill(m_Job->GetJob(), Command::ForHistory);

    const int chosen = GetPopupMenuSelectionFromUser(menu);
    const wxDBTreeListItem* const item = GetCurrentItem();
    switch (chosen) {
    case k_ByWork:
    case k_ByEngine: SetGroupByWork(chosen == k_ByWork); break;
    case k_LastRun:
    case k_AllRuns: SetUseTotalTime(chosen == k_AllRuns); break;
    case k_Requeue: RequeueSelectedWork(); break;
    case k_CopyNote:
        if (item)
            wxCopyTextToClipboard(ToWx(GetText(*item, /*column=*/4)));
        break;
    case k_Connect:
        if (item) {
            const Row& row = RowOf(*item);
            VNCToEngine(
                EngineList::FindEngine(row.kind == Row::Engine ? row.id : RunOf(*item).EngineID()));
        }
        break;
    case k_History: OpenJobHistory(m_Job); break;
    case k_Histogram: OpenJobChart(m_Job, ChartKind::Histogram); break;
    case k_HeatMap: OpenJobChart(m_Job, ChartKind::HeatMap); break;
    case k_WorkChart: OpenJobChart(m_Job, ChartKind::WorkChart); break;
    default: menu.TryCommand(chosen); break;
    }
}

/// Submits the frames of the selected rows as a new job.
void HistoryCtrl::RequeueSelectedWork()
{
    const Job& job = *m_Job->GetJob();
    FrameSet frames;
    for (const int row : GetSelection())
        frames.insert(GetUnitFrames(job, UnitOf(*ItemAtRow(row))));
    if (frames.empty())
        return LogInfo("The selected work has no frames to requeue");

    const std::shared_ptr<Job> copy = SDuplicateJob(job, /*copyDistributor=*/false);
    copy->SetID(UID(true));
    copy->SetParameter(p_Range, frames.as_string());
    copy->SetStatus(JobStatus::Pending);
    LogStatus("Requeuing Job '" + copy->Name() + "' work: " + frames.as_string());
    if (PlonixApp::GetOptions().GetValue("Configuration", "RequeueImmediate", true))
        SubmitJob(copy);
    else
        OpenJobEditor(copy);
}

/// The commands see a job with the name and the note of the row.
void HistoryCtrl::RunProductCommand(const String& command, const String& item)
{
    if (command == c_Output)
        return ViewOutput();

    for (const int row : GetSelection()) {
        const std::shared_ptr<Job> copy = SDuplicateJob(*m_Job->GetJob(), /*copyDistributor=*/true);
        copy->SetName(GetDisplayText(row, /*column=*/0));
        copy->SetNote(GetDisplayText(row, /*column=*/4));
        copy->ProcessCommand(command, const_cast<char*>(item.c_str()));
        if (command != c_ViewCommand)
            break;
    }
}

void HistoryCtrl::ViewOutput()
{
    const wxDBTreeListItem* const item = GetCurrentItem();
    if (!item)
        return;
    const WorkRun& run = RunOf(*item);
    if (!run.LogID())
        return LogInfo("Item does not have an associated output ID");
    OpenRunOutput(m_Job, GetText(*item, /*column=*/0), run.EngineID(), run.LogID(), run.Running());
}

}
