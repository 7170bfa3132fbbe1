// The menus of the main window, and what their commands do.

#include <wx/menu.h>
#include <wx/msgdlg.h>

#include <cerrno>
#include <span>

#include <plonix/command.h>
#include <plonix/distributornames.h>
#include <plonix/messenger.h>
#include <plonix/plonixapp.h>
#include <plonix/rendernames.h>
#include <wx/wxpgettextfromuser.h>
#include <wx/wxplonixmessagebox.h>
#include <wx/wxpstring.h>
#include <zelk/exception.h>
#include <zelk/log.h>
#include <zelk/process.h>

#include "configdlg.h"
#include "filelist.h"
#include "jobmenu.h"
#include "mainwindow.h"
#include "pathsdlg.h"

namespace plonix {
namespace {

/// Deletes a frame, and returns what is there afterwards.
FileScan::Found DeleteFrame(const Path& path)
{
    if (RegularFile::Find(path)) {
        LogInfo("  Delete: " + path);
        if (!RegularFile::Delete(path))
            LogWarning("  Not deleted: " + Exception::TranslateOSError(errno));
    }
    return RegularFile::Find(path);
}

}

struct MainWindow::MenuRow {
    enum Condition { Always, HasJob, HasJobAndIsIdle };

    int id;
    const char* label = "";
    const char* help = "";
    Condition condition = Always; // for being enabled
    void (MainWindow::*run)() = nullptr;
};

const MainWindow::MenuRow MainWindow::k_FileMenu[] = {
    {1002, wxTRANSLATE("Select Bad/Missing Frames\tCtrl+S"),
     wxTRANSLATE("Select frames that have been detected as bad or missing"), MenuRow::HasJob,
     &MainWindow::OnSelectBad},
    {wxID_SEPARATOR},
    {1003, wxTRANSLATE("Requeue Selected\tCtrl+R"),
     wxTRANSLATE("Requeue the frames that are currently selected in the list"), MenuRow::HasJob,
     &MainWindow::OnRequeueSelected},
    {1004, wxTRANSLATE("Requeue Bad/Missing Frames\tCtrl+B"),
     wxTRANSLATE("Requeue the frames that have been detected as bad or missing"),
     MenuRow::HasJobAndIsIdle, &MainWindow::OnRequeueBad},
    {wxID_SEPARATOR},
    {1005, wxTRANSLATE("Delete Selected"),
     wxTRANSLATE("Delete the frames that are currently selected in the list"),
     MenuRow::HasJobAndIsIdle, &MainWindow::OnDeleteSelected},
    {1006, wxTRANSLATE("Delete Bad/Missing Frames"),
     wxTRANSLATE("Delete the frames that have been detected as bad or missing"),
     MenuRow::HasJobAndIsIdle, &MainWindow::OnDeleteBad},
    {wxID_SEPARATOR},
    {1007, wxTRANSLATE("Analysis settings..."),
     wxTRANSLATE("Configure how frame files are analyzed"), MenuRow::Always, &MainWindow::OnConfig},
    {wxID_SEPARATOR},
    {wxID_CLOSE, wxTRANSLATE("Close\tCtrl+W"), wxTRANSLATE("Close this window")},
};

const MainWindow::MenuRow MainWindow::k_JobMenu[] = {
    {1001, wxTRANSLATE("Edit Custom Range"), wxTRANSLATE("Change the range of files to search for"),
     MenuRow::HasJob, &MainWindow::OnCustomRange},
    {1008, wxTRANSLATE("Edit Image Formats"),
     wxTRANSLATE("Add, change, or remove image formatting paths"), MenuRow::Always,
     &MainWindow::OnChangePaths},
};

void MainWindow::BuildMenus()
{
    const auto append = [](wxMenu* menu, std::span<const MenuRow> rows) {
        for (const MenuRow& row : rows)
            menu->Append(row.id, wxGetTranslation(row.label), wxGetTranslation(row.help));
        return menu;
    };
    m_JobMenu = new JobMenu([this] { return m_List->CurrentSelection(); });
    auto* bar = new wxMenuBar;
    bar->Append(append(new wxMenu, k_FileMenu), _("&File"));
    bar->Append(append(m_JobMenu, k_JobMenu), _("&Job"));
    SetMenuBar(bar);
    m_JobMenu->Fill(nullptr, Command::ForParent);

    Bind(wxEVT_MENU, &MainWindow::OnMenu, this);
    Bind(wxEVT_UPDATE_UI, [this](wxUpdateUIEvent& event) {
        if (const MenuRow* command = FindCommand(event.GetId()))
            event.Enable(IsEnabled(*command));
        else
            event.Skip();
    });
}

const MainWindow::MenuRow* MainWindow::FindCommand(int id) const
{
    using Rows = std::span<const MenuRow>;
    for (const Rows menu : {Rows(k_FileMenu), Rows(k_JobMenu)}) {
        const auto found = std::ranges::find(menu, id, &MenuRow::id);
        if (found != menu.end() && found->run)
            return &*found;
    }
    return nullptr;
}

bool MainWindow::IsEnabled(const MenuRow& command) const
{
    return command.condition == MenuRow::Always
        || (m_Job && !(command.condition == MenuRow::HasJobAndIsIdle && m_CommandRunning));
}

void MainWindow::OnMenu(wxCommandEvent& event)
{
    const int id = event.GetId();
    if (const MenuRow* command = FindCommand(id)) {
        // The job may have been deleted since the menu was updated.
        if (IsEnabled(*command))
            (this->*command->run)();
    } else if (id == wxID_CLOSE || id == wxID_EXIT) {
        Close();
    } else {
        RunJobCommand(id);
    }
}

void MainWindow::RunJobCommand(int id)
{
    wxString message;
    try {
        m_JobMenu->TryCommand(id);
        return;
    } catch (const ProcessException& e) {
        message = wxString::Format(
            _("The Job Command tried to launch a program that could not be executed:\n%s"),
            ToWx(e.DebugMessage()));
    } catch (const Exception& e) {
        message = _("The command failed with an exception:") + "\n" + ToWx(e.Message());
    }
    wxMessageBox(message, ToWx(PlonixApp::GetPlonixApp()->AppName()), wxOK | wxCENTRE, this);
}

void MainWindow::OnSelectBad()
{
    m_List->SelectFiles(m_List->Files().BadFiles(m_Settings));
}

void MainWindow::OnRequeueSelected()
{
    LogStatus("Requeue selected frames...");
    const vector<size_t> files = m_List->SelectedFiles();
    if (files.empty())
        return LogInfo("   Nothing selected");
    RequeueFiles(files);
}

void MainWindow::OnRequeueBad()
{
    LogStatus("Requeue bad frames...");
    WithBadFiles(Purpose::Render, [this](const vector<size_t>& files) { RequeueFiles(files); });
}

void MainWindow::OnDeleteSelected()
{
    LogStatus("Delete selected frames...");
    DeleteFiles(m_List->SelectedFiles());
}

void MainWindow::OnDeleteBad()
{
    LogStatus("Delete bad frames...");
    WithBadFiles(Purpose::Delete, [this](vector<size_t> files) {
        // A missing frame that appears now is not a bad one.
        std::erase_if(files, [this](size_t file) { return !m_List->Files().Last(file); });
        DeleteFiles(files);
    });
}

void MainWindow::WithBadFiles(Purpose purpose, std::function<void(const vector<size_t>&)> act)
{
    m_CommandRunning = true;
    m_WaitingCommand = [this, purpose, act = std::move(act)] {
        // Also those that are finished during the pass, because it may have looked them up before.
        const UnfinishedFiles unfinished = m_Job.Unfinished(purpose);
        m_Checker->Cancel();
        CheckFiles(RegularFile::FindCurrent, [this, unfinished, act] {
            m_CommandRunning = false;
            if (m_Job)
                act(m_List->Files().BadFiles(m_Settings, unfinished));
        });
    };
    m_Job.RequestProgress(purpose, m_List->Files().Format());
}

void MainWindow::OnProgressReported()
{
    if (!m_Job.EndAnswer())
        return;
    if (const auto command = std::exchange(m_WaitingCommand, nullptr))
        command();
}

void MainWindow::RequeueFiles(const vector<size_t>& files)
{
    vector<FrameRange> frames;
    for (const size_t file : files) {
        if (const std::optional<int> frame = m_List->Files().Frame(file).scene)
            frames.push_back({*frame, *frame});
    }
    if (!frames.empty())
        m_Job.Repeat(FrameSet(std::move(frames)));
}

void MainWindow::DeleteFiles(const vector<size_t>& files)
{
    // "~" is another directory for another user.
    if (const Path& format = m_List->Files().Format();
        !format.IsAbsolute() || format.StartsWith("~"))
        return LogWarning("Not deleting " + format + ": only the worker knows its directory");

    const auto finished = [this](const vector<size_t>&) {
        m_CommandRunning = false;
        CheckFiles();
    };
    m_RefreshTimer.Stop();
    m_CommandRunning = true;
    m_Checker->Start(files, m_Settings, finished, DeleteFrame);
}

void MainWindow::OnConfig()
{
    ConfigDlg dialog(this);
    if (dialog.ShowModal() != wxID_OK)
        return;
    dialog.SetOptions();
    m_RefreshTimer.Stop();
    UpdateContent();
    CheckFiles();
}

void MainWindow::OnCustomRange()
{
    String range;
    if (!m_Job.Get()->GetParameter(p_CustomRange, range)) {
        LogWarning("This job does not support setting a custom range");
        wxPlonixMessageBox(_("This job does not support setting a custom range"), "NoCustomRange",
                           this);
        return;
    }

    const wxString before = ToWx(range);
    const std::optional<wxString> after =
        wxpAskForText(_("Set a custom range to search for files"), _("Custom Range"), before, this,
                      TextKind::Numbers);
    if (!after || *after == before)
        return;
    Messenger::Send(JobParameterMsg::Create(m_Job.ID(), p_CustomRange, FromWx(*after)));
    LogInfo("Sending updated custom range");
}

void MainWindow::OnChangePaths()
{
    if (!m_Job) {
        wxPlonixMessageBox(_("There is no Job to set the paths for"), "NoChangePaths", this);
        return;
    }
    if (String value; !m_Job.Get()->GetParameter(p_ImageFormat, value)) {
        wxPlonixMessageBox(_("This job does not support setting image formats"), "NoImageFormats",
                           this);
        return;
    }

    // The master can report other formats while the dialog is open.
    const vector<ImageFormat> formats = m_Formats;
    vector<Path> before;
    for (const ImageFormat& format : formats)
        before.push_back(format.local);
    PathsDlg dialog(this, before);
    if (dialog.ShowModal() != wxID_OK)
        return;
    const vector<Path> paths = dialog.GetPaths();
    if (paths == before)
        return;
    Messenger::Send(
        JobParameterMsg::Create(m_Job.ID(), p_ImageFormat, JoinImageFormats(paths, formats)));
    LogInfo("Sending updated image format");
}

void MainWindow::OnClose(wxCloseEvent& event)
{
    event.Skip();
    m_RefreshTimer.Stop();
    m_JobMenuOutdated = false;
    m_JobMenu->Fill(nullptr, Command::ForHistory);
    ClearList();

    const OptionsFile::PauseAutoWrite pause(PlonixApp::GetOptions());
    m_List->SaveColumnWidths();
    SaveWindowPosition();
}

}
