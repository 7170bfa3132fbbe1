#include "jobs/jobdlg.h"

#include <algorithm>
#include <array>

#include <wx/intl.h>
#include <wx/msgdlg.h>

#include <plonix/distributornames.h>
#include <plonix/job.h>
#include <plonix/jobdependencies.h>
#include <plonix/jobfactory.h>
#include <plonix/jobfile.h>
#include <plonix/jobmessages.h>
#include <plonix/jobnames.h>
#include <plonix/jobstatus.h>
#include <plonix/mergenames.h>
#include <plonix/messenger.h>
#include <plonix/newjob.h>
#include <plonix/plonixapp.h>
#include <plonix/rangecheck.h>
#include <plonix/rendernames.h>
#include <plonix/secrets.h>
#include <wx/filedialogs.h>
#include <wx/productchoice.h>
#include <wx/wxconfirmdlg.h>
#include <wx/wxpbutton.h>
#include <wx/wxplonixmessagebox.h>
#include <wx/wxpstring.h>
#include <zelk/application.h>
#include <zelk/log.h>
#include <zelk/optionsfile.h>

#include "farm/joblist.h"
#include "farm/mastersettings.h"
#include "farm/pools.h"
#include "farm/submission.h"
#include "farm/windows.h"
#include "jobs/jobpages.h"
#include "jobs/poolquestion.h"
#include "jobs/repeatdlg.h"
#include "jobs/repeatfile.h"
#include "lists/questions.h"

namespace plonix {
namespace {

constexpr const char* o_Configuration = "Configuration";
constexpr const char* o_LastJob = "LastJob";
constexpr const char* o_JobDlgVersion = "JobDlgVersion"; // of the program that wrote these files
constexpr const char* o_DefaultDir = "DefaultDir";
constexpr const char* k_LastJobFile = "LastJob.pj";
constexpr const char* k_DefaultFile = "Default.pj";

/// Returns the path of a file beside the options file.
Path StoredFile(const char* name)
{
    return PlonixApp::GetOptions().Filename().Branch() / name;
}

/// For a job whose values come from one that has run already. A paused job stays paused.
void MakePending(Job& job)
{
    if (!job.IsPaused())
        job.SetStatus(JobStatus::Pending);
}

void SetMissingCreator(Job& job)
{
    if (job.Creator().Empty())
        job.SetCreator(GetCreator());
}

std::shared_ptr<Job> CreateDefaultJob(const UID& type)
{
    const std::shared_ptr<Job> job = JobFactory::CreateJob(type);
    const String ratio =
        PlonixApp::GetOptions().GetValue(o_Configuration, p_OvertimeKill, String());
    if (!ratio.Empty())
        job->SetParameter(p_OvertimeKill, ratio);
    return job;
}

/// For files that the user has not asked for.
void RemoveSecrets(Job& job)
{
    const auto product = JobFactory::GetProduct(job.Type());
    for (const auto& [name, value] : job.GetValues()) {
        if (IsSecret(name, product.get()))
            job.Clear(name);
    }
}

/// The next job has nothing to do with the time and the jobs that the last one waited for.
void RemoveConditions(Job& job)
{
    job.Clear(p_StartAfter);
    job.Clear(p_WaitForJobID);
    job.Clear(p_WaitForWholeJob);
}

/// Otherwise the file would seem to be damaged.
void RequireProducts(const Path& path)
{
    if (JobFactory::ListProducts().empty())
        FileException::Throw(path, "JobDlg", "LoadFile", Err::WrongState,
                             "There is no connection to the Master, which knows the types of the "
                             "jobs. Try again once it is back.",
                             LogLevel::Info);
}

/// The job window shows the other values, so that the user can correct the job.
void ReportUnreadable(const vector<String>& reasons, wxWindow* parent)
{
    if (reasons.empty())
        return;
    wxPlonixMessageBox(_("These values of the Job file cannot be read and are left out:") + "\n\n"
                           + ToWx(JoinStrings(reasons, "\n")),
                       /*key=*/String(), parent);
}

/// Otherwise the farm would wait for the images of the scene even if the job writes others.
void SetSceneFormats(Job& job, const String& formats)
{
    job.Set(p_DetectedFormats, formats);
    job.Set(p_SceneFormats, formats);
}

}

// Submitting

/// Returns a new job with the values of the window.
std::shared_ptr<Job> JobDlg::CreateJob()
{
    CommitEdits();
    const std::shared_ptr<Job> job = JobFactory::CreateJob(m_Values.Type());
    for (const auto& [name, value] : m_Values.GetAll())
        job->SetParameter(name, value);
    if (m_Job) {
        const std::shared_ptr<const Job> current =
            IsEditing() ? JobList::GetJobA(m_Job->ID()) : nullptr;
        BeginAnew(*job, current ? *current : *m_Job);
    }
    SetSceneFormats(*job, m_Values.Get(p_SceneFormats));
    MakePending(*job);
    return job;
}

void JobDlg::SubmitNew(const std::shared_ptr<Job>& job)
{
    SetMissingCreator(*job);
    SubmitJob(job);
    m_Values.OnSubmitted();
    if (!IsEditing()) // a copy leaves the edits of the original
        m_Unedited = m_Values;
    AfterSubmission(*job);
}

void JobDlg::SubmitEdited()
{
    const std::shared_ptr<const Job> current = JobList::GetJobA(m_Job->ID());
    const std::shared_ptr<Job> job =
        SDuplicateJob(current ? *current : *m_Job, /*copyDistributor=*/false);
    for (const auto& [name, value] : m_Values.GetAll()) {
        if (const String before = m_Unedited.Get(name); value != before)
            m_Unconfirmed.Add(name, before, value);
    }
    for (const auto& [name, sent] : m_Unconfirmed) {
        if (name %= p_SceneFormats)
            SetSceneFormats(*job, sent.back());
        else
            job->SetParameter(name, sent.back());
    }
    SetMissingCreator(*job);

    if (current)
        Messenger::Send(JobMsg::Create(job));
    else
        SubmitJob(job); // it comes from a file, or the master has not reported it yet
    m_Values.OnSubmitted();
    m_Unedited = m_Values;
    m_Job = job;
    if (!current)
        m_Place = Place::Sent;
    AfterSubmission(*job);
}

/// The job is on its way, so a failure here must not look like a failed submission.
void JobDlg::AfterSubmission(const Job& job)
{
    const auto remember = [](const std::function<void()>& store) {
        try {
            store();
        } catch (const Exception& e) {
            LogWarning("The submitted Job could not be remembered: " + e.Message());
        }
    };
    RestartEngineModeTimeout();
    remember([&job] {
        RepeatFile::Get().PushJob(job);
        RepeatDlg::UpdateList();
    });
    remember([this] {
        const std::shared_ptr<Job> last = CreateJob();
        RemoveSecrets(*last);
        RemoveConditions(*last);
        last->SetStatus(JobStatus::Pending);
        SaveStoredFile(k_LastJobFile, last);
    });
}

bool JobDlg::Try(bool isNew, const std::function<void()>& submit)
{
    try {
        submit();
        return true;
    } catch (const Exception& e) {
        const wxString failed = (isNew ? _("Could not create job ") : _("Could not update job "))
            + m_Pages->GetProductChoice().GetStringSelection();
        const wxString type = _(" Current Type: ") + ToWx(m_Values.Type().ToString());
        LogError(FromWx(failed + type) + ": " + e.Message());
        wxMessageBox(failed + "\n" + type + "\n\n" + ToWx(ReasonOf(e)),
                     wxASCII_STR(wxMessageBoxCaptionStr), wxOK, this);
        return false;
    }
}

void JobDlg::EnableJobButtons(bool enable)
{
    for (wxpButton* const each : m_JobButtons)
        each->Enable(enable);
}

bool JobDlg::HasFinalValues(wxpButton& button)
{
    CommitEdits();
    DetectNext(); // unless the last one takes too long
    if (!m_Detector.IsBusy())
        return true;

    EnableJobButtons(false);
    m_Detector.WhenDone([this, &button] {
        EnableJobButtons(true);
        // The focus was lost with the disabled button, and the window would ignore every key.
        if (!wxWindow::FindFocus())
            button.SetFocus();
        button.EmulateClick(); // waits again if this ends the edit of another scene
    });
    return false;
}

bool JobDlg::ConfirmSubmission()
{
    const bool isNew = !IsEditingJobOfFarm();
    // The job can also end while the other questions are open.
    return ConfirmValues(isNew) && (!isNew || ConfirmPool()) && MayReplaceEndedJob();
}

bool JobDlg::ConfirmValues(bool isNew)
{
    return ConfirmUnrestricted(isNew ? "Submit Job" : "Change Job", this)
        && Try(isNew, [&] { CheckFrames(isNew); }) && Try(isNew, [&] { CheckAwaitedJobs(isNew); })
        && MayOmitValues(isNew);
}

void JobDlg::CheckFrames(bool isNew)
{
    const auto isEdited = [this](const char* name) {
        return m_Values.Get(name) != m_Unedited.Get(name);
    };
    if (isNew || isEdited(p_Range))
        plonix::CheckFrames(*CreateJob());
    else if (std::ranges::any_of(
                 std::array{p_Repeat, p_Scene, p_Output, p_ImageOutput, p_IndigoOverrides},
                 isEdited))
        CheckFilesOfFrames(*CreateJob());
}

void JobDlg::CheckAwaitedJobs(bool isNew)
{
    if (isNew || m_Values.Get(p_WaitForJobID) != m_Unedited.Get(p_WaitForJobID))
        CheckDependencies(*CreateJob());
}

bool JobDlg::MayReplaceEndedJob()
{
    if (IsEditing() || !m_WasOpenedToEdit)
        return true;
    const wxString end = m_Place == Place::Deleted
        ? _("The job was deleted meanwhile.")
        : _("The job has ended meanwhile. Its status is: ") + ToWx(m_Job->StatusAsString());
    const wxString question =
        _("It can no longer be changed. Do you want to submit a new job, which starts from the "
          "beginning?");
    m_WasOpenedToEdit = wxMessageBox(end + "\n\n" + question, _("Submit Job"),
                                     wxYES_NO | wxNO_DEFAULT | wxICON_QUESTION, this)
        != wxYES;
    return !m_WasOpenedToEdit;
}

bool JobDlg::MayOmitValues(bool isNew)
{
    const auto list = [](const vector<String>& names) {
        return "\n\n" + ToWx(JoinStrings(names, "\n")) + "\n\n"
            + _("Do you want to submit the job anyway?");
    };
    if (const vector<String> lost = m_Values.GetLost(); !lost.empty()) {
        const wxString text = _("The product has changed. It no longer has these parameters, whose "
                                "values you have changed:");
        if (wxMessageBox(text + list(lost), _("Submit Job"), wxYES_NO | wxNO_DEFAULT, this)
            != wxYES)
            return false;
    }
    // Some products have required parameters that they do not need.
    const vector<String> missing = isNew ? m_Pages->GetMissing() : vector<String>();
    return missing.empty()
        || wxConfirmDlg(
               this, _("These parameters are required, but have no value:") + list(missing),
               "JobDlg-Missing-" + m_Values.Type().ToString() + "-" + JoinStrings(missing, ","),
               /*withCancel=*/true)
               .Confirm();
}

std::optional<UID> JobDlg::ConfirmPool()
{
    const UID current(m_Values.Get(p_Pool), /*throwOnError=*/false);
    if (HasUsablePool(current, m_Values.Get(p_IncludeEngines)))
        return current;

    const std::optional<UID> chosen = AskForPool(this, _("this job"));
    if (chosen == UID::Full)
        return current;
    // It is also for the next jobs, but the next update must not move an edited one there.
    if (chosen && !IsEditingJobOfFarm())
        SetValue(p_Pool, chosen->ToString());
    return chosen;
}

/// For "Submit and Close".
bool JobDlg::TransferDataFromWindow()
{
    return HasFinalValues(*m_SubmitAndClose) && ConfirmSubmission()
        && Try(!IsEditingJobOfFarm(), [this] {
               if (IsEditing())
                   SubmitEdited();
               else
                   SubmitNew(CreateJob());
           });
}

void JobDlg::OnSubmit()
{
    if (!ConfirmSubmission())
        return;
    Try(!IsEditingJobOfFarm(), [this] {
        if (IsEditing())
            return SubmitEdited();
        const std::shared_ptr<Job> job = CreateJob();
        SubmitNew(job);
        m_Job = job;
        m_Place = Place::Sent;
    });
    ShowMode();
}

void JobDlg::OnSubmitCopy()
{
    if (!ConfirmValues(/*isNew=*/true))
        return;
    const std::optional<UID> pool = ConfirmPool();
    if (!pool)
        return;
    Try(/*isNew=*/true, [this, pool] {
        const std::shared_ptr<Job> job = CreateJob();
        if (job->Pool() != *pool)
            job->SetPool(*pool);
        if (IsEditing() && HasOldCreator())
            job->SetCreator(GetCreator());
        SubmitNew(job);
    });
}

// Files

void JobDlg::ShowStartValues()
{
    OptionsFile& options = PlonixApp::GetOptions();
    UID type = options.GetValue(o_LastJob, p_Type, UID::Null);
    if (!type)
        type = m_Pages->GetProductChoice().GetSelectedProduct();
    if (!JobFactory::IsOffered(type)) {
        const vector<UID> products = JobFactory::ListProducts();
        type = products.empty() ? UID::Null : products.front();
    }
    ShowProduct(type);

    const bool withDefaults = options.GetValue(o_Configuration, "NewJobWindow", 1) == 0;
    LoadStoredFile(withDefaults ? k_DefaultFile : k_LastJobFile);
}

std::shared_ptr<Job> JobDlg::ReadFile(const Path& path, unsigned version)
{
    RequireProducts(path);
    JobFile file(path);
    file.ConformFromVersion(version);
    if (file.empty())
        FileException::Throw(path, "JobDlg", "LoadFile", Err::BadArgument,
                             "The file contains no jobs", LogLevel::Info);
    return file.front();
}

void JobDlg::SaveFile(const Path& path, const std::shared_ptr<Job>& job)
{
    JobFile file(path, /*readNow=*/false);
    file.push_back(job);
    file.SaveJobs();
}

/// Lets the user choose a job file and calls `use` with its path. The folder is remembered for each
/// product.
void JobDlg::WithChosenFile(FilePurpose purpose, const wxString& prompt, const wxString& failure,
                            const std::function<void(const Path&)>& use)
{
    OptionsFile& options = PlonixApp::GetOptions();
    const String section = m_Values.Type().ToString();
    const Path path =
        AskForFile(this, purpose,
                   {.prompt = prompt,
                    .folder = Path(options.GetValue(section, o_DefaultDir, String())),
                    .wildcard = _("Plonix 3 Job Files (*.pj)|*.pj|All Files(*.*)|*.*"),
                    .extension = ".pj"});
    Raise();
    if (path.Empty())
        return;
    try {
        use(path);
        options.SetValue(section, o_DefaultDir, path.Branch());
    } catch (const Exception& e) {
        LogWarning(FromWx(failure) + " " + path + ": " + e.Message());
        wxMessageBox(failure + "\n" + ToWx(path) + "\n\n" + ToWx(ReasonOf(e)),
                     wxASCII_STR(wxMessageBoxCaptionStr), wxOK, this);
    }
}

/// Keeps the current values if the file cannot be read.
void JobDlg::OnLoad()
{
    WithChosenFile(FilePurpose::Open, _("Please select a Job to load"),
                   _("Unable to load Job from file:"), [this](const Path& path) {
                       RequireProducts(path);
                       vector<String> unreadable;
                       const auto jobs = ReadNewJobs(path, Pools::GetAll(), &unreadable);
                       ShowJob(*jobs.front());
                       ReportUnreadable(unreadable, this);
                   });
}

void JobDlg::OnSave()
{
    WithChosenFile(FilePurpose::Save, _("Please supply a name for this Job file"),
                   _("The Job file could not be written:"),
                   [this](const Path& path) { SaveFile(path, CreateJob()); });
}

void JobDlg::OnSetDefault()
{
    if (ConfirmProducts(this))
        LoadStoredFile(k_DefaultFile);
}

void JobDlg::OnSaveDefault()
{
    Try(/*isNew=*/true, [this] { SaveStoredFile(k_DefaultFile, CreateJob()); });
}

/// Shows the defaults of the product if there is no such file.
void JobDlg::LoadStoredFile(const char* name)
{
    const Path path = StoredFile(name);
    try {
        const std::shared_ptr<Job> job =
            ReadFile(path, PlonixApp::GetOptions().GetValue(o_Configuration, o_JobDlgVersion, 0u));
        if (!JobFactory::IsOffered(job->Type()))
            FileException::Throw(path, "JobDlg", "LoadStoredFile", Err::WrongState,
                                 "Its product was removed", LogLevel::Info);
        ShowCopyOf(*job);
    } catch (const Exception&) {
        LogInfo("Unable to load Job from file: " + path);
        if (JobFactory::GetProduct(m_Values.Type()))
            ShowCopyOf(*CreateDefaultJob(m_Values.Type()));
    }
}

void JobDlg::SaveStoredFile(const char* name, const std::shared_ptr<Job>& job)
{
    SaveFile(StoredFile(name), job);
    PlonixApp::GetOptions().SetValue(o_Configuration, o_JobDlgVersion, k_PlonixVersion);
}

void LoadJobFile(const Path& file, bool submit)
{
    if (!ConfirmUnrestricted("Submit Job", /*parent=*/nullptr))
        return;
    try {
        RequireProducts(file);
        vector<String> unreadable;
        const list<std::shared_ptr<Job>> jobs =
            ReadNewJobs(file, Pools::GetAll(), submit ? nullptr : &unreadable);
        for (const std::shared_ptr<Job>& job : jobs) {
            if (submit)
                CheckFrames(*job);
            MakePending(*job);
            SetMissingCreator(*job);
        }
        ReportUnreadable(unreadable, /*parent=*/nullptr);
        if (submit && ConfirmPools(jobs))
            std::ranges::for_each(jobs, SubmitJob);
        else if (!submit && ConfirmManyWindows(jobs.size()))
            // The first job comes last, on top, because later ones can wait for it.
            std::ranges::for_each(jobs | std::views::reverse, OpenJobEditor);
    } catch (const Exception& e) {
        LogWarning("Unable to load Job file: " + file + ": " + e.Message());
        wxPlonixMessageBox(_("Unable to load Job file:") + "\n" + ToWx(file) + "\n\n"
                               + ToWx(e.Message()),
                           /*key=*/String());
    }
}

}
