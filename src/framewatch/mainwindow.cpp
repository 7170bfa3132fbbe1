#include "mainwindow.h"

#include <wx/gauge.h>
#include <wx/icon.h>
#include <wx/image.h>
#include <wx/sizer.h>
#include <wx/wupdlock.h>

#include <numeric>

#include <plonix/command.h>
#include <plonix/distributornames.h>
#include <plonix/plonixapp.h>
#include <plonix/rendernames.h>
#include <wx/wxpchoice.h>
#include <wx/wxplonixapp.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "filelist.h"
#include "jobmenu.h"

namespace plonix {
namespace {

constexpr int k_Gap = 5;
constexpr int k_StatusFields = 3;

FileScan::Found FindNewFile(const Path& path)
{
    if (WouldLog(LogLevel::Info))
        LogInfo("  Checked " + path);
    return RegularFile::Find(path);
}

}

MainWindow::MainWindow(WatchedJob& job)
    : wxPlonixFrame(_("Framewatch"), wxDefaultPosition, wxSize(600, 400)),
      m_Job(job)
{
    LoadIcon();
    BuildMenus();
    LoadWindowPosition();
    BuildControls();

    Bind(wxPLONIX_CONNECT_EVENT, [this](wxCommandEvent& event) {
        event.Skip();
        SetConnected(true);
        // Jobs that were lost with the last connection are sent again.
        m_Job.RequestProgress(Purpose::Render, m_List->Files().Format());
        CheckFiles();
    });
    Bind(wxPLONIX_DISCONNECT_EVENT, [this](wxCommandEvent& event) {
        event.Skip();
        m_Job.Disconnect();
        if (std::exchange(m_WaitingCommand, nullptr))
            m_CommandRunning = false;
        SetConnected(false);
        m_RefreshTimer.Stop();
    });
    m_RefreshTimer.Bind(wxEVT_TIMER, [this](wxTimerEvent&) { CheckFiles(); });
    Bind(wxEVT_IDLE, [this](wxIdleEvent& event) {
        event.Skip();
        UpdateJobMenu();
    });
    Bind(wxEVT_CLOSE_WINDOW, &MainWindow::OnClose, this);

    SetConnected(false);
    FinishedBuilding();
    Show();
}

void MainWindow::LoadIcon()
{
    const Path file = File::GetAppDir() / "Commands/Framewatch.png";
    if (!wxImage::FindHandler(wxBITMAP_TYPE_PNG))
        wxImage::AddHandler(new wxPNGHandler);
    if (File::Exists(file))
        SetIcon(wxIcon(ToWx(file), wxBITMAP_TYPE_PNG));
}

void MainWindow::BuildControls()
{
    CreateStatusBar(k_StatusFields);
    GetStatusBar()->SetBackgroundColour(wxpGetColor(ColorName::WindowBGLighter));
    GetStatusBar()->SetForegroundColour(wxpGetColor(ColorName::Text));
    GetStatusBar()->Bind(wxEVT_SIZE, [this](wxSizeEvent& event) {
        event.Skip();
        CallAfter([this] { UpdateStatusBar(); });
    });

    m_Choice = new wxpChoice(this, wxID_ANY);
    m_Choice->Bind(wxEVT_COMBOBOX, [this](wxCommandEvent& event) {
        event.Skip();
        RefillList();
        UpdateContent();
    });
    m_Remark = new wxpStaticText(this, wxID_ANY, wxString());
    m_List = new FileList(this);
    m_Checker.emplace(*m_List, [this] { UpdateStatusBar(); });
    m_Gauge = new wxGauge(this, wxID_ANY, 1, wxDefaultPosition, wxSize(-1, 10));
    m_Notice = new wxpStaticText(this, wxID_ANY, wxString(), wxDefaultPosition, wxDefaultSize,
                                 wxALIGN_CENTRE_HORIZONTAL);

    auto* formats = new wxBoxSizer(wxHORIZONTAL);
    formats->Add(new wxpStaticText(this, wxID_ANY, _("Select a format: ")),
                 wxSizerFlags().CenterVertical());
    formats->Add(m_Choice, wxSizerFlags(1).CenterVertical());

    const auto flags = wxSizerFlags().Expand().Border(wxLEFT | wxRIGHT, k_Gap);
    m_ContentSizer = new wxBoxSizer(wxVERTICAL);
    m_ContentSizer->Add(formats, wxSizerFlags(flags).Border(wxLEFT | wxRIGHT | wxTOP, k_Gap));
    m_ContentSizer->AddSpacer(k_Gap);
    m_ContentSizer->Add(m_Remark, flags);
    m_ContentSizer->Add(m_List, wxSizerFlags(flags).Proportion(1));
    m_ContentSizer->Add(m_Gauge, flags);
    m_ContentSizer->AddSpacer(k_Gap);

    m_NoticeSizer = new wxBoxSizer(wxVERTICAL);
    m_NoticeSizer->AddStretchSpacer(1);
    // It gets the rest of the height, because a long text wraps.
    m_NoticeSizer->Add(m_Notice, wxSizerFlags(2).Expand().Border(wxALL, k_Gap));

    auto* sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(m_ContentSizer, wxSizerFlags(1).Expand());
    sizer->Add(m_NoticeSizer, wxSizerFlags(1).Expand());
    SetSizer(sizer);
}

void MainWindow::SetConnectionProblem(const String& problem)
{
    m_ConnectionProblem = ToWx(problem);
    UpdateContent();
}

void MainWindow::SetConnected(bool connected)
{
    m_Connected = connected;
    if (connected)
        m_ConnectionProblem.clear();
    UpdateContent();
}

void MainWindow::UpdateContent()
{
    const wxString reason = ReasonForEmptyList();
    const bool hasContent = reason.empty();
    const bool hasRemark = hasContent && !m_Remark->GetLabel().empty();
    const bool hasGauge =
        hasContent && AnalysisSettings::Read(PlonixApp::GetOptions()).showProgress;
    // Usually called because the master has reported the job again, without a change.
    if (m_Notice->GetLabel() == reason && m_Remark->IsShown() == hasRemark
        && m_Gauge->IsShown() == hasGauge)
        return;

    const wxWindowUpdateLocker lock(this);
    m_Notice->SetLabel(reason);
    GetSizer()->Show(m_ContentSizer, hasContent, /*recursive=*/true);
    GetSizer()->Show(m_NoticeSizer, !hasContent, /*recursive=*/true);
    m_Remark->Show(hasRemark);
    m_Gauge->Show(hasGauge);
    Layout();
}

wxString MainWindow::ReasonForEmptyList() const
{
    if (!m_Connected)
        return m_ConnectionProblem.empty() ? _("Not connected to the Master") : m_ConnectionProblem;
    if (m_List->GetItemCount() > 0)
        return {};
    if (m_Job.IsDeleted())
        return _("The job no longer exists");
    if (!m_Job)
        return _("Waiting for the job");
    return m_Formats.empty() ? _("The job has not reported any images yet.\nIf it does not do so "
                                 "while it renders, name them with Job > Edit Image Formats.")
                             : _("The job has no frame range");
}

/// The help of a command takes the whole status bar while a menu is open.
void MainWindow::DoGiveHelp(const wxString& help, bool show)
{
    GetStatusBar()->SetFieldsCount(show ? 1 : k_StatusFields);
    if (show)
        SetStatusText(help);
    else
        UpdateStatusBar();
}

void MainWindow::UpdateStatusBar()
{
    if (GetStatusBar()->GetFieldsCount() < k_StatusFields)
        return;
    // Until the window has been laid out, the fields have no valid size to draw in.
    wxRect field;
    if (!GetStatusBar()->GetFieldRect(k_StatusFields - 1, field) || field.IsEmpty())
        return;
    const FrameFiles& files = m_List->Files();
    SetStatusText(wxString::Format("%zu Files", files.Count()), 0);
    SetStatusText(wxString::Format("%zu Missing", files.CountOf(Verdict::Missing)), 1);
    SetStatusText(wxString::Format("%zu Too Small", files.CountOf(Verdict::TooSmall)), 2);
    m_Gauge->SetRange(std::max(1, static_cast<int>(m_Checker->FileCount())));
    m_Gauge->SetValue(static_cast<int>(m_Checker->CheckedCount()));
}

void MainWindow::UpdateJobMenu()
{
    // An open menu must not lose its items.
    if (m_JobMenuOutdated && !IsMenuOpen()) {
        m_JobMenuOutdated = false;
        m_JobMenu->Fill(m_Job.Get(), Command::ForHistory);
    }
}

void MainWindow::ShowJob(WatchedJob::Change change)
{
    const std::shared_ptr<Job>& job = m_Job.Get();
    m_JobMenuOutdated = true; // the job can have reported more images
    if (job) {
        SetTitle(_("Framewatch") + " - " + ToWx(job->Name()));
        const bool otherFormat = change.formats && AddFormat(*job);
        if (otherFormat || change.frames)
            RefillList();
    } else if (m_Job.IsDeleted()) {
        m_Remark->SetLabel(_("The job no longer exists"));
    }
    m_Choice->Enable(job != nullptr);
    UpdateContent();
    UpdateStatusBar();
}

bool MainWindow::AddFormat(const Job& job)
{
    const wxString before = m_Choice->GetStringSelection();
    m_Formats = SplitImageFormats(job.GetParameterString(p_ImageFormat), job);
    m_Choice->Clear();
    for (const ImageFormat& format : m_Formats)
        m_Choice->Append(ToWx(format.local));

    if (m_Formats.empty()) {
        ClearList();
        return false;
    }
    const int same = m_Choice->FindString(before, /*caseSensitive=*/true);
    m_Choice->SetSelection(std::max(same, 0));
    return same < 0;
}

void MainWindow::RefillList()
{
    SetFormat(m_Choice->GetSelection());
}

void MainWindow::SetFormat(int index)
{
    if (!m_Job || index < 0 || index >= std::ssize(m_Formats))
        return;

    ClearList();
    const Job& job = *m_Job.Get();
    String range;
    if (!job.GetParameter(p_CustomRange, range) || !job.GetParameter(p_UserRange, range))
        return LogError("Could not get range from Job: " + job.Name());

    const Path& format = m_Formats[index].local;
    LogStatus("Displaying:\n\tFormat: " + format + "\n\tRange: " + range);
    ExpectedFrames expected = ListExpectedFrames(job);
    if (expected.frames.empty())
        LogWarning("Job '" + job.Name() + "' has empty range: " + range);
    m_List->SetFiles(FrameFiles(format, std::move(expected.frames)));
    if (!format.IsAbsolute()) {
        m_Remark->SetLabel(_(
            "Only the worker knows where these files are. Select a format with their whole path."));
    } else if (!expected.isComplete) {
        m_Remark->SetLabel(
            wxString::Format(_("The range is too wide. Only the first %d files are listed."),
                             m_List->GetItemCount()));
    }
    UpdateContent();
    m_RefreshTimer.Stop();
    CheckFiles(FindNewFile);
}

void MainWindow::ClearList()
{
    m_Checker->Cancel();
    m_CommandRunning = false;
    m_WaitingCommand = nullptr;
    m_List->SetFiles({});
    m_Remark->SetLabel(wxString());
    UpdateStatusBar();
}

void MainWindow::CheckFiles(const FileScan::LookUp& lookUp, const std::function<void()>& finished)
{
    if (m_Checker->IsRunning())
        return;

    m_Settings = AnalysisSettings::Read(PlonixApp::GetOptions());
    // Relative names begin in a directory of the worker. Here, all such files would seem to be missing.
    vector<size_t> files(m_List->Files().Format().IsAbsolute() ? m_List->Files().Count() : 0);
    std::iota(files.begin(), files.end(), 0);
    const auto endPass = [this, count = files.size(), finished](const vector<size_t>&) {
        if (m_Connected) {
            const auto pause = AnalysisSettings::Read(PlonixApp::GetOptions()).refresh;
            LogStatus(SFormat("Finished scanning %zu files. Will scan again in %d ms", count,
                              static_cast<int>(pause.count())));
            m_RefreshTimer.StartOnce(std::max(1, static_cast<int>(pause.count())));
        }
        if (finished)
            finished();
    };
    m_Checker->Start(std::move(files), m_Settings, endPass, lookUp);
}

}
