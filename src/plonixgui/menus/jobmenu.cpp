#include "menus/jobmenu.h"

#include <algorithm>

#include <wx/intl.h>
#include <wx/menu.h>
#include <wx/sizer.h>

#include <plonix/dispatchmessages.h>
#include <plonix/enginenames.h>
#include <plonix/job.h>
#include <plonix/jobdependencies.h>
#include <plonix/jobfactory.h>
#include <plonix/jobfile.h>
#include <plonix/jobmessages.h>
#include <plonix/jobnames.h>
#include <plonix/jobstatus.h>
#include <plonix/messenger.h>
#include <plonix/newjob.h>
#include <plonix/parametervalues.h>
#include <plonix/plonixapp.h>
#include <plonix/rangecheck.h>
#include <plonix/rendernames.h>
#include <wx/filedialogs.h>
#include <wx/wxpgettextfromuser.h>
#include <wx/wxplonixdlg.h>
#include <wx/wxplonixframe.h>
#include <wx/wxplonixmessagebox.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/optionsfile.h>

#include "farm/enginelist.h"
#include "farm/jobinfo.h"
#include "farm/joblist.h"
#include "farm/mastersettings.h"
#include "farm/pools.h"
#include "farm/submission.h"
#include "farm/windows.h"
#include "farm/worklist.h"
#include "jobs/poolquestion.h"
#include "jobs/repeatdlg.h"
#include "jobs/replacedlg.h"
#include "jobs/selectenginesdlg.h"
#include "jobs/zjobdlg.h"
#include "lists/questions.h"
#include "lists/selection.h"
#include "menus/immediatecommanddlg.h"
#include "menus/stopwork.h"
#include "properties/replacement.h"

namespace plonix {

namespace {

constexpr const char* o_Configuration = "Configuration";
constexpr const char* o_Window = "Window";
constexpr const char* o_DefaultDir = "DefaultDir";

wxWindow* MainFrame()
{
    return wxPlonixFrame::s_Frame;
}

void SendParameter(const JobInfo& job, const char* name, const String& value)
{
    Messenger::Send(JobParameterMsg::Create(job.ID(), name, value));
}

/// Sets a value of every selected job that the user may change.
void SetParameter(const String& name, const String& value)
{
    OperateOnJobs(JobChoice::Changeable, [&](const std::shared_ptr<JobInfo>& job) {
        SendParameter(*job, name.c_str(), value);
    });
}

// Submitting and files

void NewJob(int)
{
    OpenNewJob();
}

Path DefaultDirectory()
{
    return Path(PlonixApp::GetOptions().GetValue(o_Window, o_DefaultDir, String()));
}

void RepeatJob(int)
{
    RepeatDlg::Open();
}

void LoadJob(int)
{
    const Path file =
        AskForFile(MainFrame(), FilePurpose::Open,
                   {.prompt = _("Please select a Job to load"),
                    .folder = DefaultDirectory(),
                    .name = {},
                    .wildcard = _("Plonix 3 Job Files (*.pj)|*.pj|All Files(*.*)|*.*"),
                    .extension = ".pj"});
    if (file.Empty())
        return;
    LoadJobFile(file, PlonixApp::GetOptions().GetValue(o_Configuration, "LoadImmediate", false));
    PlonixApp::GetOptions().SetValue(o_Window, o_DefaultDir, file.Branch());
}

void SaveJob(int)
{
    const Path path = AskForFile(MainFrame(), FilePurpose::Save,
                                 {.prompt = _("Please supply a name for this Job file"),
                                  .folder = DefaultDirectory(),
                                  .name = {},
                                  .wildcard = _("Plonix Job Files (*.pj)|*.pj|All Files(*.*)|*.*"),
                                  .extension = ".pj"});
    if (path.Empty())
        return;
    PlonixApp::GetOptions().SetValue(o_Window, o_DefaultDir, path.Branch());

    JobFile file(path, /*readNow=*/false);
    OperateOnJobs(JobChoice::All,
                  [&file](const std::shared_ptr<JobInfo>& job) { file.push_back(job->GetJob()); });
    try {
        file.SaveJobs();
    } catch (const Exception& e) {
        LogWarning("May not have successfully written Job file: " + path);
        wxPlonixMessageBox(_("The Job file could not be written:") + "\n" + ToWx(path) + "\n\n"
                               + ToWx(e.Message()),
                           /*key=*/String());
    }
}

void CopyJob(int)
{
    if (!ConfirmManyWindows(CountSelectedJobs()))
        return;
    OperateOnJobs(JobChoice::All,
                  [](const std::shared_ptr<JobInfo>& job) { OpenJobCopy(job->GetJob()); });
}

/// A paused job is submitted paused.
void ResubmitJob(int)
{
    list<std::shared_ptr<Job>> copies;
    OperateOnJobs(JobChoice::All, [&copies](const std::shared_ptr<JobInfo>& job) {
        const std::shared_ptr<Job> copy = SDuplicateJob(*job->GetJob(), /*copyDistributor=*/false);
        BeginAnew(*copy, *job->GetJob());
        copy->SetCreated(Time::CurrentTime());
        copy->SetCreator(GetCreator());
        if (!copy->IsPaused())
            copy->SetStatus(JobStatus::Pending);
        copies.push_back(copy);
    });
    PrepareCopies(copies);
    if (ConfirmPools(copies))
        std::ranges::for_each(copies, SubmitJob);
}

// Changing jobs

void EditJob(int)
{
    if (!ConfirmManyWindows(CountSelectedJobs()))
        return;
    OperateOnJobs(JobChoice::Changeable,
                  [](const std::shared_ptr<JobInfo>& job) { OpenJobEditor(job->GetJob()); });
}

void PauseJob(int)
{
    OperateOnJobs(JobChoice::Changeable, [](const std::shared_ptr<JobInfo>& job) {
        if (!job->GetJob()->IsFinished() && !job->GetJob()->IsPaused())
            SendParameter(*job, p_Status, SFormat("%d", JobStatus::Paused));
    });
}

void ResumeJob(int)
{
    OperateOnJobs(JobChoice::Changeable, [](const std::shared_ptr<JobInfo>& job) {
        if (!job->GetJob()->IsFinished() && job->GetJob()->IsPaused())
            SendParameter(*job, p_Status, SFormat("%d", JobStatus::Pending));
    });
}

void ChangePriority(int step)
{
    OperateOnJobs(JobChoice::Changeable, [step](const std::shared_ptr<JobInfo>& job) {
        const int priority = job->GetJob()->Priority();
        const bool isAtLimit = step > 0 ? priority >= 100 : priority <= 0;
        if (!job->GetJob()->IsFinished() && !isAtLimit)
            SendParameter(*job, p_Priority, SFormat("%d", priority + step));
    });
}

void IncreasePriority(int)
{
    ChangePriority(1);
}

void DecreasePriority(int)
{
    ChangePriority(-1);
}

void AddJobNote(int)
{
    const std::shared_ptr<JobInfo> withNote =
        FindSelectedJob([](const JobInfo& job) { return !job.GetJob()->Note().Empty(); });
    const std::optional<wxString> note =
        wxpAskForText(_("Text to set the Note field to be"), _("Add Job Note"),
                      withNote ? ToWx(withNote->GetJob()->Note()) : wxString(), MainFrame());
    if (note)
        SetParameter(p_Note, FromWx(*note));
}

/// Shows a dialog for new values of the selected jobs. It keeps them until there is a connection.
bool AskForValues(wxPlonixDlg& dialog)
{
    dialog.Bind(
        wxEVT_BUTTON, [&dialog](wxCommandEvent& event) { event.Skip(ConfirmProducts(&dialog)); },
        wxID_OK);
    return dialog.ShowModal() == wxID_OK;
}

void ReplaceInJob(int)
{
    ReplaceDlg dialog(MainFrame());
    if (!AskForValues(dialog) || dialog.SearchText().Empty())
        return;
    OperateOnJobs(JobChoice::Changeable, [&dialog](const std::shared_ptr<JobInfo>& job) {
        const std::shared_ptr<Job> copy = SDuplicateJob(*job->GetJob(), /*copyDistributor=*/false);
        ReplaceInValues(*copy, dialog.SearchText(), dialog.Replacement(), dialog.IsCaseSensitive());
        Messenger::Send(JobMsg::Create(copy));
    });
}

/// Starts with the engines of the first job that has any and will be changed, but without those that
/// were removed from the farm. After a change, all jobs get the list that the dialog shows.
void ChooseEngines(const char* parameter)
{
    const auto isListed = [pools = Pools::GetAll()](const UID& id) {
        return pools.contains(id) || EngineList::FindEngine(id);
    };
    set<UID> shown;
    OperateOnJobs(JobChoice::Changeable, [&](const std::shared_ptr<JobInfo>& job) {
        const set<UID> engines = StringToUIDSet(job->GetJob()->GetParameterString(parameter));
        if (shown.empty())
            std::ranges::copy_if(engines, std::inserter(shown, shown.end()), isListed);
    });
    SelectEnginesDlg dialog(MainFrame(), UIDsToString(shown));
    if (dialog.ShowModal() && dialog.HasChanged())
        SetParameter(parameter, dialog.GetSelectedEngines());
}

void IncludeEngines(int)
{
    ChooseEngines(p_IncludeEngines);
}

void ExcludeEngines(int)
{
    ChooseEngines(p_ExcludeEngines);
}

class SetJobParameterDlg : public wxPlonixDlg {
public:
    SetJobParameterDlg()
        : wxPlonixDlg(MainFrame(), _("Set Parameter"), "SetParameter", /*modal=*/true)
    {
        auto* const grid = new wxFlexGridSizer(/*cols=*/2, /*vgap=*/10, /*hgap=*/5);
        grid->AddGrowableCol(1);
        m_Name = AddField(*grid, _("Parameter Name:"));
        m_Value = AddField(*grid, _("Parameter Value:"));
        wxBoxSizer* const sizer = StartControls();
        sizer->Add(grid, wxSizerFlags(1).Expand().Border(wxALL, 10));
        AddButtons(sizer);
        m_Name->SetFocus(); // GTK would sometimes choose the value
    }

    String Name() const { return FromWx(m_Name->GetValue()); }
    String Value() const { return FromWx(m_Value->GetValue()).Trim("\r\n"); } // of pasted paths

private:
    wxpTextCtrl* AddField(wxSizer& grid, const wxString& label)
    {
        grid.Add(NewStatic(label), wxSizerFlags().CentreVertical());
        auto* const field = new wxpTextCtrl(this, wxID_ANY, "");
        field->SetMinSize({180, -1});
        grid.Add(field, wxSizerFlags(1).Expand());
        return field;
    }

    wxpTextCtrl* m_Name;
    wxpTextCtrl* m_Value;
};

/// Returns false if the job has no such parameter. Throws if it would ignore a part of the value.
bool CanUseValue(const Job& job, const String& name, const String& value)
{
    const std::shared_ptr<Job> copy = SDuplicateJob(job, /*copyDistributor=*/false);
    if (!copy->SetParameter(name, value))
        return false;
    if (name %= p_Range)
        CheckRange(*copy);
    else if (name %= p_WaitForJobID)
        CheckDependencies(*copy);
    return true;
}

void SetJobParameter(int)
{
    SetJobParameterDlg dialog;
    if (!AskForValues(dialog) || dialog.Name().Empty() || dialog.Value().Empty())
        return;

    // The jobs can belong to different products. Those that lack the parameter ignore it.
    bool isUsed = false;
    std::shared_ptr<JobInfo> other;
    const Pools::Table pools = Pools::GetAll();
    vector<std::pair<std::shared_ptr<JobInfo>, String>> values;
    OperateOnJobs(JobChoice::Changeable, [&](const std::shared_ptr<JobInfo>& job) {
        const String value = ReadJobValue(*job->GetJob(), dialog.Name(), dialog.Value(), pools);
        values.emplace_back(job, value);
        if (CanUseValue(*job->GetJob(), dialog.Name(), value))
            isUsed = true;
        else
            other = job;
    });
    if (other && !isUsed) {
        Exception::Throw("JobMenu", "SetJobParameter", Err::BadArgument,
                         "The job '" + other->GetJob()->Name() + "' has no parameter '"
                             + dialog.Name()
                             + "' to set. Tick Raw in its details to see the names.",
                         /*osError=*/0, String::Null, LogLevel::Info);
    }
    for (const auto& [job, value] : values)
        SendParameter(*job, dialog.Name().c_str(), value);
}

// Pools. The IDs follow the order of the pools, and the menu is filled each time it opens.

vector<UID>& ListedPools()
{
    static vector<UID> s_Pools;
    return s_Pools;
}

void AppendPools(wxMenu& menu)
{
    vector<UID>& listed = ListedPools();
    listed = {UID::Null};
    if (UseWholeSystem())
        menu.Append(k_WholeSystem, _("Whole System"));
    for (const auto& [id, name] : Pools::GetAll()) {
        if (listed.size() == 1)
            menu.AppendSeparator();
        const int command = k_WholeSystem + static_cast<int>(listed.size());
        if (command >= k_LastPool)
            return;
        menu.Append(command, wxControl::EscapeMnemonics(ToWx(name)));
        listed.push_back(id);
    }
}

void SetPool(int id)
{
    const size_t index = id - k_WholeSystem;
    if (index < ListedPools().size())
        SetParameter(p_Pool, ListedPools()[index].ToString());
    else
        LogError(SFormat("Pool menu command ID %d was not found.", id));
}

// Ending jobs and their work

void StopWorkersFromJob(int)
{
    if (!ConfirmRequest(_("Are you sure you want stop and requeue all work for the selected Jobs?"),
                        "PreemptJob"))
        return;

    // All jobs are paused before any work is stopped. Otherwise an engine could start work of
    // another selected job.
    if (PlonixApp::GetOptions().GetValue(o_Configuration, "PauseOnStopAllWork", true))
        PauseJob(0);
    OperateOnJobs(JobChoice::Changeable, [](const std::shared_ptr<JobInfo>& job) {
        vector<UID> units;
        for (const WorkList::Work& unit : WorkList::GetAllWorkForJob(job->ID()))
            units.push_back(unit->work->ID());
        StopWork(units, GetStopAndRequeueStatus(), "stopped all work for this job");
    });
}

void PreemptLowerPriority(int)
{
    if (!ConfirmRequest(_("Are you sure you want stop and requeue all work with lower priority?"),
                        "Usurp"))
        return;

    int highest = -1;
    OperateOnJobs(JobChoice::All, [&highest](const std::shared_ptr<JobInfo>& job) {
        highest = std::max(highest, job->GetJob()->Priority());
    });
    StopWork(WorkList::WorkUnderPriority(highest), GetStopAndRequeueStatus(),
             SFormat("usurped all work under priority: %d", highest));
}

void FinishJob(int)
{
    if (!ConfirmJobRequest(
            _("Are you sure you want to permanently stop future work this Job?\n\nNote that "
              "any currently executing work will remain running\nunless you preempt the Job "
              "or stop the workers."),
            "FinishJob", JobChoice::Unfinished))
        return;

    OperateOnJobs(JobChoice::Unfinished, [](const std::shared_ptr<JobInfo>& job) {
        const std::shared_ptr<Job> copy = SDuplicateJob(*job->GetJob(), /*copyDistributor=*/false);
        copy->SetStatus(GetStopPermanentlyStatus());
        copy->SetFinishedTime(Time::CurrentTime());
        Messenger::Send(JobMsg::Create(copy));
    });
}

void SendDelete(const UID& job, bool immediately)
{
    const auto message = DeleteJobMsg::Create(job);
    message->m_Immediately = immediately;
    Messenger::Send(message);
}

void DeleteSelected(bool immediately)
{
    OperateOnJobs(JobChoice::Changeable, [immediately](const std::shared_ptr<JobInfo>& job) {
        LogStatus("Sending delete job for: " + job->GetJob()->Name()
                  + " ID: " + job->ID().ToString());
        SendDelete(job->ID(), immediately);
    });
}

void DeleteJobNow(int)
{
    if (ConfirmJobRequest(_("Are you sure you want to permanently delete this job immediately?"),
                          "DeleteNow"))
        DeleteSelected(/*immediately=*/true);
}

void DeleteJobLater(int)
{
    if (ConfirmJobRequest(_("Are you sure you want to permanently delete this job?"),
                          "DeleteLater"))
        DeleteSelected(/*immediately=*/false);
}

void DeleteFinishedJobs(int)
{
    if (!ConfirmRequest(_("Are you sure you want to permanently delete all finished jobs?"),
                        "DeleteFinished"))
        return;
    for (const UID& job : JobList::GetFinishedIDs())
        SendDelete(job, /*immediately=*/false);
}

// Views and reports

void ViewJobHistory(int)
{
    if (ConfirmManyWindows(CountSelectedJobs()))
        OperateOnJobs(JobChoice::All, OpenJobHistory);
}

void ViewJobChart(int id)
{
    if (!ConfirmManyWindows(CountSelectedJobs()))
        return;
    const auto kind = static_cast<ChartKind>(id - k_ViewHistogram);
    OperateOnJobs(JobChoice::All,
                  [kind](const std::shared_ptr<JobInfo>& job) { OpenJobChart(job, kind); });
}

/// Asks the master for something about each selected job.
template <class Request>
void SendRequest(int)
{
    OperateOnJobs(JobChoice::All, [](const std::shared_ptr<JobInfo>& job) {
        Messenger::Send(Request::Create(job->ID()));
    });
}

/// The master answers each request with a report, which opens a window.
template <class Request>
void ViewReports(int)
{
    if (ConfirmManyWindows(CountSelectedJobs()))
        SendRequest<Request>(0);
}

void CheckFrames(int)
{
    if (!ConfirmManyWindows(CountSelectedJobs()))
        return;
    OperateOnJobs(JobChoice::All, [](const std::shared_ptr<JobInfo>& job) {
        try {
            if (!job->GetJob()->ProcessCommand(c_Framewatchs, nullptr)) {
                wxPlonixMessageBox(ToWx(job->GetJob()->Name()
                                        + " does not support viewing "
                                          "sequences"),
                                   "NoFramewatchs");
            }
        } catch (const Exception& e) {
            wxPlonixMessageBox(_("Unable to start Framewatch:\n") + ToWx(ReasonOf(e)),
                               "Framewatchs");
        }
    });
}

void ExecuteCommand(int)
{
    ImmediateCommandDlg::OpenForJobs();
}

/// For the commands that skip the jobs that the user may not change.
template <void (*command)(int)>
void ForOwnJobs(int id)
{
    if (MayChangeAnySelectedJob())
        command(id);
}

// Rows of commands need a selected job unless they say otherwise.

constexpr const char* r_Submit = "Submit Job";
constexpr const char* r_Change = "Change Job";
constexpr const char* r_Delete = "Delete Job";
constexpr const char* r_StopWork = "Stop Work";

constexpr MenuRow k_Rows[] = {
    {.id = k_NewJob,
     .label = wxTRANSLATE("&New Job...\tCtrl+N"),
     .help = wxTRANSLATE("Open a New Job window"),
     .restrictions = {r_Submit},
     .handler = NewJob},
    {.id = k_LoadJob,
     .label = wxTRANSLATE("&Load Job...\tCtrl+L"),
     .help = wxTRANSLATE("Load a Job from a saved Job file on disk"),
     .restrictions = {r_Submit},
     .handler = LoadJob},
    {.id = k_RepeatJob,
     .label = wxTRANSLATE("Repeat &Job...\tCtrl+J"),
     .help = wxTRANSLATE("Show recently submitted Jobs to select and repeat"),
     .restrictions = {r_Submit},
     .handler = RepeatJob},
    k_Separator,
    {.id = k_PauseJob,
     .label = wxTRANSLATE("&Pause Job\tCtrl+P"),
     .help = wxTRANSLATE("Pause the selected Job(s)."),
     .restrictions = {r_Change},
     .enabled = AnyJobSelected,
     .handler = ForOwnJobs<PauseJob>},
    {.id = k_ResumeJob,
     .label = wxTRANSLATE("Res&ume Job\tCtrl+U"),
     .help = wxTRANSLATE("Resume the selected Job(s)."),
     .restrictions = {r_Change},
     .enabled = AnyJobSelected,
     .handler = ForOwnJobs<ResumeJob>},
    k_Separator,
    {.id = k_PreemptLowerPriority,
     .label = wxTRANSLATE("Preempt Workers With Lower Priority"),
     .help = wxTRANSLATE("Abort any work units with a lower priority than the selected Job"),
     .restrictions = {r_StopWork},
     .offered = ForAdministrators,
     .enabled = AnyJobSelected,
     .handler = PreemptLowerPriority},
    {.id = k_StopWorkersFromJob,
     .label = wxTRANSLATE("Stop Workers from Job"),
     .help = wxTRANSLATE("Stops all currently running work from the selected Job(s)."),
     .restrictions = {r_StopWork},
     .enabled = AnyJobSelected,
     .handler = ForOwnJobs<StopWorkersFromJob>},
    k_Separator,
    {.id = k_EditJob,
     .label = wxTRANSLATE("&Edit Job...\tCtrl+E"),
     .help = wxTRANSLATE("Edit parameters from the selected Job(s)"),
     .restrictions = {r_Change},
     .enabled = AnyJobSelected,
     .handler = ForOwnJobs<EditJob>},
    {.id = k_SetJobParameter,
     .label = wxTRANSLATE("Set Parameter..."),
     .help = wxTRANSLATE("Set a parameter from the selected Job(s)"),
     .restrictions = {r_Change},
     .enabled = AnyJobSelected,
     .handler = ForOwnJobs<SetJobParameter>},
    {.id = k_ReplaceInJob,
     .label = wxTRANSLATE("Replace In Job..."),
     .help = wxTRANSLATE("Search and replace values in every parameter from the selected Job(s)"),
     .restrictions = {r_Change},
     .enabled = AnyJobSelected,
     .handler = ForOwnJobs<ReplaceInJob>},
    {.id = k_IncreasePriority,
     .label = wxTRANSLATE("&Increase Priority\tCtrl+Up"),
     .help = wxTRANSLATE("Increase the priority of the selected Job(s) by 1"),
     .restrictions = {r_Change, "Job Priority"},
     .enabled = AnyJobSelected,
     .handler = ForOwnJobs<IncreasePriority>},
    {.id = k_DecreasePriority,
     .label = wxTRANSLATE("&Decrease Priority\tCtrl+Down"),
     .help = wxTRANSLATE("Decrease the priority of the selected Job(s) by 1"),
     .restrictions = {r_Change, "Job Priority"},
     .enabled = AnyJobSelected,
     .handler = ForOwnJobs<DecreasePriority>},
    {.kind = MenuRow::Submenu,
     .id = k_SetPool,
     .label = wxTRANSLATE("Set P&ool"),
     .help = wxTRANSLATE("Set the pool for the selected Job(s)"),
     .restrictions = {r_Change, "Job Pool"},
     .enabled = AnyJobSelected,
     .fill = AppendPools},
    {.kind = MenuRow::Hidden,
     .id = k_WholeSystem,
     .lastID = k_LastPool,
     .restrictions = {r_Change, "Job Pool"},
     .enabled = AnyJobSelected,
     .handler = ForOwnJobs<SetPool>},
    {.id = k_AddJobNote,
     .label = wxTRANSLATE("Add No&te...\tCtrl+T"),
     .help = wxTRANSLATE("Add a note to the selected Job(s)"),
     .restrictions = {r_Change},
     .enabled = AnyJobSelected,
     .handler = ForOwnJobs<AddJobNote>},
    k_Separator,
    {.id = k_IncludeEngines,
     .label = wxTRANSLATE("I&nclude Engines...\tCtrl+Shift+I"),
     .help = wxTRANSLATE("Manually add Engines to work on this Job"),
     .restrictions = {r_Change, "Edit Engine"},
     .enabled = AnyJobSelected,
     .handler = ForOwnJobs<IncludeEngines>},
    {.id = k_ExcludeEngines,
     .label = wxTRANSLATE("E&xclude Engines...\tCtrl+Shift+X"),
     .help = wxTRANSLATE("Force specific Engines not to work on this Job"),
     .restrictions = {r_Change, "Edit Engine"},
     .enabled = AnyJobSelected,
     .handler = ForOwnJobs<ExcludeEngines>},
    k_Separator,
    {.id = k_ViewJobHistory,
     .label = wxTRANSLATE("View Job &History\tCtrl+H"),
     .help = wxTRANSLATE("Show the full history of the selected Job(s)"),
     .enabled = AnyJobSelected,
     .handler = ViewJobHistory},
    {.id = k_ViewHistogram,
     .label = wxTRANSLATE("View Job Histo&gram\tCtrl+G"),
     .help = wxTRANSLATE("Show the histogram of the selected Job(s)"),
     .enabled = AnyJobSelected,
     .handler = ViewJobChart},
    {.id = k_ViewHeatMap,
     .label = wxTRANSLATE("View Job Heat Map"),
     .help = wxTRANSLATE("Show the heat map of the selected Job(s)"),
     .enabled = AnyJobSelected,
     .handler = ViewJobChart},
    {.id = k_ViewWorkChart,
     .label = wxTRANSLATE("View Job Work Chart"),
     .help = wxTRANSLATE("Show the work chart of the selected Job(s)"),
     .enabled = AnyJobSelected,
     .handler = ViewJobChart},
    {.id = k_ViewJobDispatch,
     .label = wxTRANSLATE("View Job Dispatch Report"),
     .help = wxTRANSLATE("View the dispatch report for the Job(s)"),
     .enabled = AnyJobSelected,
     .handler = ViewReports<WatchJobDispatchMsg>},
    {.id = k_ViewDistributorStatus,
     .label = wxTRANSLATE("View Job Distributor Status"),
     .help = wxTRANSLATE("View the distribution status report for the Job(s)"),
     .enabled = AnyJobSelected,
     .handler = ViewReports<ReportJobStatusMsg>},
    {.kind = MenuRow::Hidden,
     .id = k_CheckFrames,
     .offered = WhileConnected,
     .enabled = AnyJobSelected,
     .handler = CheckFrames},
    k_Separator,
    {.id = k_CopyJob,
     .label = wxTRANSLATE("&Copy Job...\tCtrl+Y"),
     .help = wxTRANSLATE("Open a new Submit Job dialog with a copy of the selected Job(s)"),
     .restrictions = {r_Submit},
     .enabled = AnyJobSelected,
     .handler = CopyJob},
    {.id = k_ResubmitJob,
     .label = wxTRANSLATE("&Resubmit Job"),
     .help = wxTRANSLATE("Submit the selected Job(s) as new Job(s)"),
     .restrictions = {r_Submit},
     .enabled = AnyJobSelected,
     .handler = ResubmitJob},
    k_Separator,
    {.id = k_ResetJobFailures,
     .label = wxTRANSLATE("Reset Job &Failure Counts\tCtrl+R"),
     .help = wxTRANSLATE("Reset the failure counts for the selected Job(s)"),
     .restrictions = {"Reset Failures"},
     .enabled = AnyJobSelected,
     .handler = SendRequest<ResetJobFailuresMsg>},
    k_Separator,
    {.id = k_ExecuteWithJobs,
     .label = wxTRANSLATE("Execute a Command"),
     .help = wxTRANSLATE("Execute an arbitrary command line on the local machine with Job data "
                         "substitution"),
     .restrictions = {"Execute Job Commands"},
     .enabled = AnyJobSelected,
     .handler = ForOwnJobs<ExecuteCommand>},
    {.id = k_SaveJob,
     .label = wxTRANSLATE("&Save Job...\tCtrl+S"),
     .help = wxTRANSLATE("Save the selected Job(s) into a saved Job file on disk"),
     .enabled = AnyJobSelected,
     .handler = SaveJob},
    k_Separator,
    {.id = k_FinishJob,
     .label = wxTRANSLATE("Mark Job as Finished\tCtrl+F"),
     .help = wxTRANSLATE("Marks the Job as finished, so no more work will be sent from it"),
     .restrictions = {r_Change},
     .enabled = AnyJobSelected,
     .handler = ForOwnJobs<FinishJob>},
    {.id = k_DeleteJobNow,
     .label = wxTRANSLATE("Delete Job &Immediately\tCtrl+Del"),
     .help = wxTRANSLATE("Delete the Job immediately, cancel any currently active work"),
     .restrictions = {r_Delete},
     .enabled = AnyJobSelected,
     .handler = ForOwnJobs<DeleteJobNow>},
    {.id = k_DeleteJobLater,
     .label = wxTRANSLATE("&Delete Job Deferred\tDel"),
     .help = wxTRANSLATE("Delete the Job after any currently active work has finished"),
     .restrictions = {r_Delete},
     .enabled = AnyJobSelected,
     .handler = ForOwnJobs<DeleteJobLater>},
    {.id = k_DeleteFinishedJobs,
     .label = wxTRANSLATE("Delete &Finished Jobs\tCtrl+Shift+F"),
     .help = wxTRANSLATE("Delete any Jobs that are already finished"),
     .restrictions = {r_Delete},
     .offered = ForAdministrators,
     .handler = DeleteFinishedJobs},
    k_Separator,
    {.id = k_ManageArchive,
     .label = wxTRANSLATE("Archived Job Manager"),
     .help = wxTRANSLATE("Open the archived job manager window to view, restore or remove archived "
                         "jobs"),
     .restrictions = {r_Delete},
     .offered = ForAdministrators,
     .handler = [](int) { new ZjobDlg; }},
};

}

std::span<const MenuRow> GetJobMenu()
{
    return k_Rows;
}

}
