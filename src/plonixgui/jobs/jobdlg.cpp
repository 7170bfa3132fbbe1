#include "jobs/jobdlg.h"

#include <algorithm>

#include <wx/app.h>
#include <wx/intl.h>
#include <wx/msgdlg.h>
#include <wx/sizer.h>
#include <wx/utils.h>
#include <wx/weakref.h>

#include <plonix/clientmessages.h>
#include <plonix/commonvalues.h>
#include <plonix/infomessages.h>
#include <plonix/job.h>
#include <plonix/jobevents.h>
#include <plonix/jobfactory.h>
#include <plonix/jobmessages.h>
#include <plonix/jobstatus.h>
#include <plonix/newjob.h>
#include <plonix/parametervalues.h>
#include <plonix/plonixapp.h>
#include <plonix/product.h>
#include <plonix/productjson.h>
#include <plonix/productmessages.h>
#include <plonix/rendernames.h>
#include <plonix/secrets.h>
#include <wx/openwindows.h>
#include <wx/productchoice.h>
#include <wx/wxconfirmdlg.h>
#include <wx/wxpbutton.h>
#include <wx/wxplonixapp.h>
#include <wx/wxplonixmessagebox.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/optionsfile.h>

#include "farm/joblist.h"
#include "farm/mastersettings.h"
#include "farm/mergeedits.h"
#include "farm/refresh.h"
#include "farm/windows.h"
#include "jobs/jobpages.h"
#include "jobs/repeatdlg.h"
#include "jobs/replacedlg.h"
#include "properties/propertygrid.h"

namespace plonix {
namespace {

constexpr const char* o_LastJob = "LastJob";

/// Removes the names of images that the farm has learned from the job.
void RemoveLearnedFormats(JobValues& values, const Job& job)
{
    PlonixObject next;
    next.Set(p_ImageFormat, values.Get(p_ImageFormat));
    BeginAnew(next, job);
    values.Set(p_ImageFormat, next.Get(p_ImageFormat));
}

}

JobDlg::JobDlg(const std::shared_ptr<const Job>& job)
    : wxPlonixDlg(nullptr, _("New Job"), "JobDlg", /*modal=*/false),
      m_Job(job ? SDuplicateJob(*job, /*copyDistributor=*/true) : nullptr),
      m_Place(job && job->IsFinished()                 ? Place::Ended
                  : job && JobList::GetJobA(job->ID()) ? Place::Farm
                                                       : Place::File),
      m_WasOpenedToEdit(IsEditingJobOfFarm()),
      m_Detector(*this)
{
    const wxBusyCursor busy;
    m_Pages = new JobPages(this);
    auto* const sizer = new wxBoxSizer(wxHORIZONTAL);
    sizer->Add(m_Pages, wxSizerFlags(1).Expand().Border());
    sizer->Add(CreateButtons(), wxSizerFlags().Expand().Border(wxLEFT | wxRIGHT | wxTOP));
    sizer->SetMinSize(750, 500);
    SetSizer(sizer);

    ProductChoice& products = m_Pages->GetProductChoice();
    products.Bind(wxEVT_COMBOBOX, [this](wxCommandEvent&) { OnProductChosen(); });
    Bind(PROPERTY_CHANGED_EVENT, &JobDlg::OnPropertyChanged, this);
    // The keys that select a page also work while a button has the focus.
    Bind(wxEVT_CHAR_HOOK,
         [this](wxKeyEvent& event) { event.Skip(!m_Pages->ProcessWindowEventLocally(event)); });
    // A job without work is finished when the master first reports it.
    NewJobEvt::AddHandler(this, [this](NewJobEvt& event) { OnJobReported(*event.job); });
    JobUpdatedEvt::AddHandler(this, [this](JobUpdatedEvt& event) { OnJobReported(*event.job); });
    FinishedJobEvt::AddHandler(this, [this](FinishedJobEvt& event) { OnJobReported(*event.job); });
    DeletingJobEvt::AddHandler(this, [this](DeletingJobEvt&) { CheckWhetherDeleted(); });
    // It may have been deleted while the client was not connected.
    EndJobInfoMsg::s_Signal.Connect(this, [this](auto&) { CheckWhetherDeleted(); });
    // Even before the master has reported it.
    DeleteJobMsg::s_Signal.Connect(this, [this](const auto& message) {
        if (IsEditing() && message->m_JobID == m_Job->ID())
            StopEditing(Place::Deleted);
    });
    RequestFailedMsg::s_Signal.Connect(this, [this](const auto& message) {
        if (IsEditing() && message->SyncID() == m_Job->ID())
            ForgetRefusedEdits();
    });
    wxTheApp->Bind(wxPLONIX_DISCONNECT_EVENT, &JobDlg::OnDisconnected, this);
    EndProductsMsg::s_Signal.Connect(this, [this](auto&) { OnProductsReceived(); });

    Bind(
        wxEVT_BUTTON, [this](wxCommandEvent& event) { event.Skip(MayDiscardEdits()); },
        wxID_CANCEL);
    Bind(wxEVT_CLOSE_WINDOW, [this](wxCloseEvent& event) {
        if (event.CanVeto() && !MayDiscardEdits())
            event.Veto();
        else
            event.Skip();
    });

    ShowFirstValues();
    // If the choice of products is disabled, the filter would get the focus, and keep it in OnIdle.
    m_Pages->FocusFirst();
    Show();
    wxOpenUserWindow(this, "Submit Job");
    Bind(wxEVT_IDLE, &JobDlg::OnIdle, this);
}

JobDlg::~JobDlg()
{
    DisconnectAll();
}

void JobDlg::OnIdle(wxIdleEvent& event)
{
    event.Skip();
    if (IsModalShown())
        return; // its parent can be an editor
    const auto product = JobFactory::GetProduct(m_Values.Type());
    if (product && product != m_Values.GetProduct())
        ShowChangedProduct(product);
    // An editor that is opened earlier would not fit after the window has got its size.
    if (!m_HasOpenedEditor && IsActive()) {
        m_HasOpenedEditor = true;
        // The click that activated the window can have chosen another value, or the filter.
        if (!m_Pages->IsEditing() && !dynamic_cast<wxpTextCtrl*>(FindFocus()))
            m_Pages->EditFirst();
    }
}

wxSizer* JobDlg::CreateButtons()
{
    auto* const column = new wxBoxSizer(wxVERTICAL);
    const auto add = [&](int id, const wxString& label, const wxString& help,
                         void (JobDlg::*handler)()) {
        auto* const button = new wxpButton(this, id, label);
        button->SetToolTip(help);
        if (handler)
            button->Bind(wxEVT_BUTTON, [this, handler](wxCommandEvent&) { (this->*handler)(); });
        column->Add(button, wxSizerFlags().Expand().Border(wxBOTTOM));
        return button;
    };
    const auto addForJob = [&](const wxString& label, const wxString& help,
                               void (JobDlg::*handler)()) {
        auto* const button = add(wxID_ANY, label, help, nullptr);
        button->Bind(wxEVT_BUTTON, [this, button, handler](wxCommandEvent&) {
            if (HasFinalValues(*button))
                (this->*handler)();
        });
        m_JobButtons.push_back(button);
        return button;
    };

    // The base class handles the first button and Cancel.
    m_SubmitAndClose =
        add(wxID_OK, _("Submit and Close"), _("Submit this job and close the window"), nullptr);
    m_SubmitAndClose->SetDefault();
    m_JobButtons.push_back(m_SubmitAndClose);
    m_Submit =
        addForJob(_("Submit"), _("Submit this job but leave the window open"), &JobDlg::OnSubmit);
    addForJob(_("Su&bmit Copy"),
              _("Submit a new job with the settings exactly as the window has, but leave "
                "the window open in its current state"),
              &JobDlg::OnSubmitCopy);
    column->AddSpacer(7);
    add(wxID_CANCEL, _("Cancel"), _("Close this window without submiting or changing any jobs"),
        nullptr);
    column->AddStretchSpacer();
    add(wxID_ANY, _("Re&peat..."), _("Load the settings from a job you recently submitted"),
        &JobDlg::OnRepeat);
    add(wxID_ANY, _("&Load from File"), _("Load the settings from a job file"), &JobDlg::OnLoad);
    addForJob(_("&Save to File"), _("Save the current settings to a job file"), &JobDlg::OnSave);
    addForJob(_("&Copy"), _("Open a new Job window with an exact copy of the current settings"),
              &JobDlg::OnCopy);
    column->AddSpacer(7);
    add(wxID_ANY, _("&Replace..."), _("Search for and replace text in every field of the job"),
        &JobDlg::OnReplace);
    column->AddStretchSpacer();
    add(wxID_ANY, _("Reset to Default"), _("Reset the settings to the current default"),
        &JobDlg::OnSetDefault);
    if (!IsRestricted("Save Default Job")) {
        addForJob(_("Save as Default"), _("Save the current settings as the default"),
                  &JobDlg::OnSaveDefault);
    }
    return column;
}

/// A second Escape after an edit must not lose everything that was entered.
bool JobDlg::MayDiscardEdits()
{
    return !HasEdits()
        || wxConfirmDlg(this,
                        _("Are you sure you want to close this window without submitting your "
                          "changes?"),
                        "JobDlg-Cancel", /*withCancel=*/true)
               .Confirm();
}

bool JobDlg::MayCloseAll()
{
    // Windows can open and close while a question waits for its answer.
    const vector<wxWeakRef<wxWindow>> windows(wxTopLevelWindows.begin(), wxTopLevelWindows.end());
    return std::ranges::all_of(windows, [](const wxWeakRef<wxWindow>& window) {
        auto* const job = dynamic_cast<JobDlg*>(window.get());
        return !job || job->MayDiscardEdits();
    });
}

bool JobDlg::HasEdits()
{
    CommitEdits();
    return m_Values.GetAll() != m_Unedited.GetAll();
}

bool JobDlg::IsEditing() const
{
    return m_Job && m_Place != Place::Ended && m_Place != Place::Deleted;
}

void JobDlg::ShowMode()
{
    const bool editing = IsEditingJobOfFarm();
    m_Pages->GetProductChoice().Enable(!IsEditing());
    m_SubmitAndClose->SetLabel(editing ? _("Update and Close") : _("Submit and Close"));
    m_Submit->SetLabel(editing ? _("Update") : _("Submit"));
    ShowTitle();
}

void JobDlg::OnJobReported(const Job& job)
{
    if (!IsEditing() || job.ID() != m_Job->ID())
        return;
    m_Place = Place::Farm;
    FollowJob(job);
    m_Job->Copy(job, /*withDistributor=*/job.IsFinished());
    if (job.IsFinished())
        StopEditing(Place::Ended);
}

void JobDlg::CheckWhetherDeleted()
{
    if (!IsEditing() || m_Place != Place::Farm || IsRefreshing() || JobList::GetJobA(m_Job->ID()))
        return;
    StopEditing(Place::Deleted);
}

/// From now on, the window shows a new job. It belongs to the user, unless another creator was typed.
void JobDlg::StopEditing(Place place)
{
    TakeEdits();
    m_Place = place;
    m_Unconfirmed = {};
    ForgetLearnedFormats();
    if (HasOldCreator())
        SetCreator(GetCreator());
    ShowMode();
}

/// The images that an ended job has written would count as typed ones of the next job. What is typed
/// from now on does count.
void JobDlg::ForgetLearnedFormats()
{
    for (JobValues* const values : {&m_Values, &m_Unedited})
        RemoveLearnedFormats(*values, *m_Job);
    m_Job->Clear(p_DetectedFormats);
    ShowValues();
}

/// Shows the job's current values, except where the user has edited them. Otherwise the user could not
/// choose an old value again. Lists of engines contain both the user's changes and those of others.
void JobDlg::FollowJob(const Job& job)
{
    if (!JobFactory::GetProduct(m_Values.Type()))
        return; // the job would seem to have lost its values
    TakeEdits();
    for (const auto& [name, reported] : m_Values.Read(job)) {
        m_Unconfirmed.OnReported(name, reported);
        if (m_Unconfirmed.Contains(name) || m_Pages->IsEditing(name))
            continue;
        const String before = m_Unedited.Get(name);
        const String shown = m_Values.Get(name);
        m_Unedited.Set(name, reported);
        if ((name %= p_IncludeEngines) || (name %= p_ExcludeEngines)) {
            m_Values.Set(name,
                         UIDsToString(MergeEdits(StringToUIDSet(before), StringToUIDSet(shown),
                                                 StringToUIDSet(reported))));
        } else if (shown == before) {
            m_Values.Set(name, reported);
        }
    }
    ShowValues();
}

/// The master reports the job before it reports the refusal.
void JobDlg::ForgetRefusedEdits()
{
    const std::shared_ptr<const Job> job = JobList::GetJobA(m_Job->ID());
    if (!job)
        return;
    const bool hasOtherScene = m_Unconfirmed.Contains(p_Scene);
    for (const auto& [name, sent] : SentEdits(m_Unconfirmed)) {
        const auto isOneOf = [&](const auto& names) {
            return std::ranges::any_of(names, [&](const char* other) { return name %= other; });
        };
        if (isOneOf(CommonValues(*job)) || (hasOtherScene && isOneOf(k_ValuesOfScene)))
            m_Unconfirmed.OnReported(name, sent.back()); // it is answered
    }
    FollowJob(*job);
}

/// The master may not have received the latest edits, so the next update sends them again.
void JobDlg::OnDisconnected(wxCommandEvent& event)
{
    event.Skip();
    for (const auto& [name, values] : std::exchange(m_Unconfirmed, {}))
        m_Unedited.Set(name, values.front());
}

void JobDlg::ShowTitle()
{
    wxString title = IsEditingJobOfFarm() ? _("Edit Job") : _("New Job");
    if (const String name = m_Values.Get(p_Name); !name.Empty())
        title += ": " + ToWx(name);
    if (const auto& product = m_Values.GetProduct())
        title += " (" + ToWx(product->Name()) + ")";
    SetTitle(title);
}

// Values

void JobDlg::ShowFirstValues()
{
    if (m_Job) {
        ShowProduct(m_Job->Type());
        ShowJob(*m_Job);
        if (!IsEditing()) {
            ForgetLearnedFormats();
            SetCreator(GetCreator());
        }
    } else {
        ShowStartValues();
    }
    m_Unedited = m_Values;
    ShowMode();
}

/// Fills a window that was opened before the client knew any product.
void JobDlg::OnProductsReceived()
{
    if (!m_Pages->GetProductChoice().FindProducts())
        return;
    ShowFirstValues();
    m_Pages->EditFirst();
}

/// A reconnection replaces every product by an equal one, which must not close an editor.
void JobDlg::ShowChangedProduct(const std::shared_ptr<const Product>& product)
{
    const auto save = [](const Product& each) { return SSaveProduct(each, /*readable=*/false); };
    const bool isEqual = save(*product) == save(*m_Values.GetProduct());
    if (!isEqual)
        CommitEdits();
    m_Values.SetProduct(product);
    m_Unedited.SetProduct(product);
    if (isEqual)
        return;
    m_Pages->ShowProduct(product, m_Values.GetAll());
    ShowTitle();
}

/// Keeps the values if the connection to the master is lost, and the products with it.
void JobDlg::OnProductChosen()
{
    ProductChoice& products = m_Pages->GetProductChoice();
    const UID type = products.GetSelectedProduct();
    if (type == m_Values.Type())
        return;
    if (JobFactory::IsOffered(type))
        return ShowProduct(type);
    wxMessageBox(WhyProductIsMissing(), wxASCII_STR(wxMessageBoxCaptionStr), wxOK, this);
    products.SetSelectedProduct(m_Values.Type());
}

void JobDlg::ShowProduct(const UID& type)
{
    if (type == m_Values.Type())
        return;

    const wxBusyCursor busy;
    CommitEdits();
    const auto product = JobFactory::GetProduct(type);
    m_Values.SetProduct(product);
    m_Unedited.SetProduct(product);
    PlonixApp::GetOptions().SetValue(o_LastJob, p_Type, type);
    m_Pages->ShowProduct(product, m_Values.GetAll());
    ProductChoice& products = m_Pages->GetProductChoice();
    if (products.GetSelectedProduct() != type) {
        products.SetSelection(wxNOT_FOUND);
        products.SetSelectedProduct(type);
    }
    ShowTitle();
    DetectNext();
}

void JobDlg::ShowValues()
{
    m_Pages->Show(m_Values.GetAll());
    ShowTitle();
}

void JobDlg::ShowJob(const Job& job)
{
    if (!IsEditing())
        ShowProduct(job.Type());
    m_Pages->Commit();
    m_Values.Load(m_Values.Read(job));
    if (!IsEditing()) {
        if (!job.IsPaused())
            m_Values.Set(p_Status, SFormat("%d", JobStatus::Pending)); // see CreateJob
        m_Unedited = m_Values;
    }
    ShowValues();
    DetectNext(); // ends the wait for what was detected before
    m_Detector.WhenDone([this] { EnableJobButtons(true); }); // one was pressed for the other job
}

void JobDlg::ShowCopyOf(const Job& job)
{
    const String creator = IsEditing() ? m_Values.Get(p_Creator) : GetCreator();
    ShowJob(job);
    SetCreator(creator);
}

void JobDlg::SetValue(const String& name, const String& value)
{
    m_Values.Set(name, value);
    ShowValues();
}

void JobDlg::SetCreator(const String& creator)
{
    if (!IsEditing())
        m_Unedited.Set(p_Creator, creator);
    SetValue(p_Creator, creator);
}

bool JobDlg::HasOldCreator() const
{
    return m_WasOpenedToEdit && m_Values.Get(p_Creator) == m_Unedited.Get(p_Creator);
}

void JobDlg::OnPropertyChanged(PropertyChangedEvent& event)
{
    LogInfo("Property '" + event.m_Name + "' changed to: "
            + MaskSecret(event.m_Name, event.m_Value, m_Values.GetProduct().get()));
    TakeEdits({{event.m_Name, event.m_IsEmptied ? String() : event.m_Value}});
}

void JobDlg::TakeEdits(const OptionMap& entered)
{
    // All of them before the first is entered, because that can change the others.
    OptionMap edits = m_Pages->GetValues();
    std::erase_if(edits, [&](const auto& edit) { return edit.second == m_Values.Get(edit.first); });
    for (const auto& [name, value] : entered)
        edits[name] = value;
    if (edits.empty())
        return;
    for (const auto& [name, value] : edits)
        m_Values.Enter(name, value);
    ShowValues();
    DetectNext();
}

void JobDlg::CommitEdits()
{
    m_Pages->Commit();
    TakeEdits();
}

// Detection

void JobDlg::DetectNext()
{
    if (m_Detector.IsBusy() && m_Values.IsDetecting())
        return;
    if (const auto next = m_Values.StartDetection()) {
        m_Detector.Start(*next, [this, id = next->id](const DetectedValues& detected) {
            OnDetected(id, detected);
        });
    } else {
        m_Detector.Stop();
    }
}

void JobDlg::OnDetected(unsigned id, const DetectedValues& detected)
{
    TakeEdits();
    const bool isNeeded = m_Values.AddDetected(id, detected);
    if (isNeeded && !IsEditing()) // an update has to send it
        m_Unedited.CopyDetected(m_Values, id);
    ShowValues();
    DetectNext();
    // A rule of the product can choose another one.
    const auto type = detected.find(p_Type);
    if (isNeeded && type != detected.end() && !IsEditing())
        m_Pages->GetProductChoice().SetSelectedProduct(
            UID(type->second.value, /*throwOnError=*/false));
}

// Other windows

void JobDlg::OnRepeat()
{
    RepeatDlg dialog(this, /*modal=*/true);
    if (dialog.ShowModal()) {
        if (const std::shared_ptr<const Job> job = dialog.GetJob())
            ShowCopyOf(*job);
    }
    Raise();
}

void JobDlg::OnCopy()
{
    Try(/*isNew=*/true, [this] { OpenJobCopy(CreateJob()); });
}

void JobDlg::OnReplace()
{
    ReplaceDlg dialog(this);
    if (dialog.ShowModal()) {
        CommitEdits();
        // With other text, the names that the farm has learned would count as typed ones.
        const String images = m_Values.Get(p_ImageFormat);
        if (m_Job)
            RemoveLearnedFormats(m_Values, *m_Job);
        const String typed = m_Values.Get(p_ImageFormat);
        m_Values.Replace(dialog.SearchText(), dialog.Replacement(), dialog.IsCaseSensitive());
        if (m_Values.Get(p_ImageFormat) == typed)
            m_Values.Set(p_ImageFormat, images);
        ShowValues();
        DetectNext();
    }
    Raise();
}

// What the rest of the client opens

void OpenNewJob()
{
    new JobDlg;
}

void OpenJobCopy(const std::shared_ptr<const Job>& job)
{
    const std::shared_ptr<Job> copy = SDuplicateJob(*job, /*copyDistributor=*/false);
    BeginAnew(*copy, *job);
    if (!copy->IsPaused())
        copy->SetStatus(JobStatus::Pending);
    auto* const window = new JobDlg;
    window->ShowCopyOf(*copy);
    RestartEngineModeTimeout();
}

void OpenJobEditor(const std::shared_ptr<Job>& job)
{
    new JobDlg(job);
}

}
