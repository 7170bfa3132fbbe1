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
#include <plonix/jobstatus.h>
#include <plonix/newjob.h>
#include <plonix/plonixapp.h>
#include <plonix/product.h>
#include <plonix/productmessages.h>
#include <plonix/rendernames.h>
#include <plonix/secrets.h>
#include <wx/openwindows.h>
#include <wx/productchoice.h>
#include <wx/wxconfirmdlg.h>
#include <wx/wxpbutton.h>
#include <wx/wxplonixapp.h>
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

}

JobDlg::JobDlg(const std::shared_ptr<const Job>& job)
    : wxPlonixDlg(nullptr, _("New Job"), "JobDlg", /*modal=*/false),
      m_Job(job ? SDuplicateJob(*job, /*copyDistributor=*/true) : nullptr),
      m_Place(job && JobList::GetJobA(job->ID()) ? Place::Farm : Place::File),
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
    if (const auto product = JobFactory::GetProduct(m_Type); m_Pages->IsOutdated(product))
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

    // The base class handles the first button and Cancel.
    m_SubmitAndClose =
        add(wxID_OK, _("Submit and Close"), _("Submit this job and close the window"), nullptr);
    m_SubmitAndClose->SetDefault();
    m_Submit = add(wxID_ANY, _("Submit"), _("Submit this job but leave the window open"),
                   &JobDlg::OnSubmit);
    m_SubmitCopy = add(wxID_ANY, _("Su&bmit Copy"),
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
    add(wxID_ANY, _("&Save to File"), _("Save the current settings to a job file"),
        &JobDlg::OnSave);
    add(wxID_ANY, _("&Copy"), _("Open a new Job window with an exact copy of the current settings"),
        &JobDlg::OnCopy);
    column->AddSpacer(7);
    add(wxID_ANY, _("&Replace..."), _("Search for and replace text in every field of the job"),
        &JobDlg::OnReplace);
    column->AddStretchSpacer();
    add(wxID_ANY, _("Reset to Default"), _("Reset the settings to the current default"),
        &JobDlg::OnSetDefault);
    if (!IsRestricted("Save Default Job")) {
        add(wxID_ANY, _("Save as Default"), _("Save the current settings as the default"),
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
    return m_Pages->GetValues() != m_Unedited;
}

bool JobDlg::IsEditing() const
{
    return m_Job && !m_Job->IsFinished() && m_Place != Place::Deleted;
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
        StopEditing();
}

void JobDlg::CheckWhetherDeleted()
{
    if (!IsEditing() || m_Place != Place::Farm || IsRefreshing() || JobList::GetJobA(m_Job->ID()))
        return;
    m_Place = Place::Deleted;
    StopEditing();
}

/// From now on, the window shows a new job. It belongs to the user, unless another creator was typed.
void JobDlg::StopEditing()
{
    m_Unconfirmed = {};
    ForgetLearnedFormats();
    if (HasOldCreator())
        SetCreator(GetCreator());
    ShowMode();
}

/// The images that an ended job has written would count as typed ones of the next scene or product.
void JobDlg::ForgetLearnedFormats()
{
    const String shown = m_Pages->GetStoredValues()[p_ImageFormat];
    PlonixObject next;
    next.Set(p_ImageFormat, shown);
    BeginAnew(next, *m_Job);
    const String kept = next.Get(p_ImageFormat);
    if (kept == shown)
        return;
    SetParameter(p_ImageFormat, kept);
    if (String& unedited = m_Unedited[p_ImageFormat]; unedited == shown)
        unedited = kept;
}

/// Shows the job's current values, except where the user has edited them. Otherwise the user could not
/// choose an old value again. Lists of engines contain both the user's changes and those of others.
void JobDlg::FollowJob(const Job& job)
{
    if (!JobFactory::GetProduct(m_Type))
        return; // the job would seem to have lost its values
    const OptionMap reported = m_Pages->GetValuesOf(job);
    for (const auto& [name, value] : reported)
        m_Unconfirmed.OnReported(name, value);
    for (const auto& [name, shown] : m_Pages->GetStoredValues()) {
        const auto found = reported.find(name);
        if (found == reported.end() || m_Unconfirmed.Contains(name))
            continue;
        const String before = std::exchange(m_Unedited[name], found->second);
        String value = shown == before ? found->second : shown;
        if ((name %= p_IncludeEngines) || (name %= p_ExcludeEngines)) {
            value = JoinStrings(MergeEdits(StringToStrings(before), StringToStrings(shown),
                                           StringToStrings(found->second)),
                                ",");
        }
        if (value != shown) {
            m_Pages->SetParameter(name, value);
            m_Typed.erase(name);
        }
    }
    m_Pages->UpdateTitles();
    ShowTitle();
}

/// The master reports the job before it reports the refusal.
void JobDlg::ForgetRefusedEdits()
{
    const std::shared_ptr<const Job> job = JobList::GetJobA(m_Job->ID());
    if (!job)
        return;
    const auto kept = CommonValues(*job);
    for (const auto& [name, sent] : SentEdits(m_Unconfirmed)) {
        if (std::ranges::any_of(kept, [&](const char* other) { return name %= other; }))
            m_Unconfirmed.OnReported(name, sent.back()); // it is answered
    }
    FollowJob(*job);
}

/// The master may not have received the latest edits, so the next update sends them again.
void JobDlg::OnDisconnected(wxCommandEvent& event)
{
    event.Skip();
    for (const auto& [name, values] : std::exchange(m_Unconfirmed, {}))
        m_Unedited[name] = values.front();
}

void JobDlg::ShowTitle()
{
    wxString title = IsEditingJobOfFarm() ? _("Edit Job") : _("New Job");
    if (const String name = m_Pages->GetJobName(); !name.Empty())
        title += ": " + ToWx(name);
    if (const auto product = JobFactory::GetProduct(m_Type))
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
    m_Unedited = m_Pages->GetValues();
    ShowMode();
}

/// Fills a window that was opened before the client knew any product.
void JobDlg::OnProductsReceived()
{
    if (!m_Pages->GetProductChoice().FindProducts())
        return;
    m_Type = UID::Null;
    ShowFirstValues();
    m_Pages->EditFirst();
}

/// The values of a job that is edited do not follow the defaults. Otherwise an update would change them.
void JobDlg::ShowChangedProduct(const std::shared_ptr<const Product>& product)
{
    OptionMap edited = m_Pages->GetValues();
    std::erase_if(edited, [this](const auto& value) {
        const auto unedited = m_Unedited.find(value.first);
        return unedited != m_Unedited.end() && unedited->second == value.second;
    });
    m_Pages->ShowProduct(
        product, IsEditing() ? JobPages::OldDefaults::Keep : JobPages::OldDefaults::Replace);
    const OptionMap before = std::exchange(m_Unedited, m_Pages->GetValues());
    for (const auto& [name, value] : edited) {
        if (const auto shown = m_Unedited.find(name); shown == m_Unedited.end())
            m_Lost.push_back(name);
        else if (const auto old = before.find(name); old != before.end())
            shown->second = old->second;
    }
    ShowTitle();
}

/// Keeps the values if the connection to the master is lost, and the products with it.
void JobDlg::OnProductChosen()
{
    ProductChoice& products = m_Pages->GetProductChoice();
    const UID type = products.GetSelectedProduct();
    if (type == m_Type)
        return;
    if (JobFactory::GetProduct(type)) {
        const bool edited = HasEdits();
        ShowProduct(type);
        if (!edited)
            m_Unedited = m_Pages->GetValues();
        // Each product reads the scene in its own way.
        const auto scene = m_Typed.find(p_Scene);
        if (scene != m_Typed.end() && m_Pages->SetParameter(p_Scene, scene->second))
            Detect(p_Scene, m_Typed);
        return;
    }
    wxMessageBox(_("This product is not available at the moment."),
                 wxASCII_STR(wxMessageBoxCaptionStr), wxOK, this);
    products.SetSelectedProduct(m_Type);
}

void JobDlg::ShowProduct(const UID& type)
{
    if (type == m_Type)
        return;

    const wxBusyCursor busy;
    m_Type = type;
    PlonixApp::GetOptions().SetValue(o_LastJob, p_Type, type);
    m_Pages->ShowProduct(JobFactory::GetProduct(type));
    ProductChoice& products = m_Pages->GetProductChoice();
    if (products.GetSelectedProduct() != type) {
        products.SetSelection(wxNOT_FOUND);
        products.SetSelectedProduct(type);
    }
    ShowTitle();
}

void JobDlg::ShowJob(const Job& job)
{
    if (!IsEditing())
        ShowProduct(job.Type());
    m_Pages->ShowJob(job);
    m_HasTypedName = false;
    m_Typed.clear();
    m_DetectedFormat = Path(job.Get(p_SceneFormats)).TranslateToLocal(); // like "ImageFormat"
    if (!IsEditing()) {
        if (!job.IsPaused())
            m_Pages->SetParameter(p_Status, SFormat("%d", JobStatus::Pending)); // see CreateJob
        m_Unedited = m_Pages->GetValues();
    }
    ShowTitle();
}

void JobDlg::ShowCopyOf(const Job& job)
{
    const String creator = IsEditing() ? m_Pages->GetStoredValues()[p_Creator] : GetCreator();
    ShowJob(job);
    SetCreator(creator);
}

void JobDlg::SetCreator(const String& creator)
{
    m_Pages->SetParameter(p_Creator, creator);
    if (!IsEditing())
        m_Unedited[p_Creator] = creator;
    m_Pages->UpdateTitles();
}

bool JobDlg::HasOldCreator() const
{
    const auto old = m_Unedited.find(p_Creator);
    return m_WasOpenedToEdit && old != m_Unedited.end()
        && old->second == m_Pages->GetStoredValues()[p_Creator];
}

void JobDlg::SetParameter(const String& name, const String& value)
{
    if (!(name %= p_Type)) {
        if (!m_Pages->SetParameter(name, value))
            LogWarning("The job window has no parameter '" + name + "' for the value '" + value
                       + "'");
        return;
    }
    const UID type(value, /*throwOnError=*/false);
    if (m_Job)
        LogWarning("The type of an existing Job cannot be changed");
    else if (!JobFactory::GetProduct(type))
        LogWarning("There is no product with the type: " + value);
    else
        ShowProduct(type);
}

void JobDlg::OnPropertyChanged(PropertyChangedEvent& event)
{
    if (event.m_Name %= p_Name)
        m_HasTypedName = !event.m_Value.Empty();
    ShowTitle();
    m_Pages->UpdateTitles();
    const auto product = JobFactory::GetProduct(m_Type);
    LogInfo("Property '" + event.m_Name
            + "' changed to: " + MaskSecret(event.m_Name, event.m_Value, product.get()));
    m_Typed[event.m_Name] = event.m_Value;
    // Another scene has other images.
    if ((event.m_Name %= p_Scene) && !m_DetectedFormat.Empty()
        && m_Pages->GetStoredValues()[p_ImageFormat] == m_DetectedFormat)
        SetParameter(p_ImageFormat, k_Empty);
    if (product)
        Detect(event.m_Name, /*kept=*/{});
}

void JobDlg::Detect(const String& edited, const OptionMap& kept)
{
    const OptionMap values = m_Pages->GetValues();
    OptionMap before = values;
    std::erase_if(before, [&](const auto& value) {
        const auto found = kept.find(value.first);
        return found != kept.end() && found->second == value.second && !(value.first %= edited);
    });
    m_Detector.Start(m_Type, edited, values,
                     [this, type = m_Type, edited, before](const OptionMap& changes) {
                         if (type == m_Type)
                             ApplyDetected(edited, before, changes);
                     });
}

/// Keeps what the user has edited since, and does not disturb an edit in progress.
void JobDlg::ApplyDetected(const String& edited, const OptionMap& before, const OptionMap& changes)
{
    const OptionMap current = m_Pages->GetStoredValues();
    const auto get = [](const OptionMap& values, const String& name) {
        const auto found = values.find(name);
        return found == values.end() ? String() : found->second;
    };
    if (get(current, edited) != get(before, edited))
        return; // they belong to another scene
    const bool keepName = m_HasTypedName || IsEditing();
    for (const auto& [name, value] : changes) {
        if (get(current, name) == get(before, name) && !(keepName && (name %= p_Name)))
            SetParameter(name, value);
    }
    if (const auto format = changes.find(p_ImageFormat); format != changes.end())
        m_DetectedFormat = format->second;
    m_Pages->UpdateTitles();
    ShowTitle();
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
    Try([this] { OpenJobCopy(CreateJob()); });
}

void JobDlg::OnReplace()
{
    ReplaceDlg dialog(this);
    if (dialog.ShowModal()) {
        m_Pages->ReplaceInAll(dialog.SearchText(), dialog.Replacement(), dialog.IsCaseSensitive());
        for (auto& [name, value] : m_Typed)
            value.Replace(dialog.SearchText(), dialog.Replacement(), dialog.IsCaseSensitive());
        m_DetectedFormat.Replace(dialog.SearchText(), dialog.Replacement(),
                                 dialog.IsCaseSensitive());
    }
    ShowTitle();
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
