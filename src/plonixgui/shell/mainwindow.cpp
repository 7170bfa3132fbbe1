#include "shell/mainwindow.h"

#include <wx/dnd.h>
#include <wx/eventfilter.h>
#include <wx/intl.h>
#include <wx/menu.h>
#include <wx/sizer.h>
#include <wx/statusbr.h>
#include <wx/textctrl.h>
#include <wx/wupdlock.h>

#include <plonix/messenger.h>
#include <plonix/plonixclientapp.h>
#include <wx/wxplonixapp.h>
#include <wx/wxplonixdlg.h>
#include <wx/wxpmenu.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <wx/wxtextlinectrl.h>
#include <zelk/executable.h>
#include <zelk/file.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/optionsfile.h>
#include <zelk/platform.h>

#include "farm/farmstatus.h"
#include "farm/mastersettings.h"
#include "jobs/jobdlg.h"
#include "lists/infopanel.h"
#include "lists/listctrlbase.h"
#include "menus/listmenus.h"
#include "menus/menubuilder.h"
#include "panels/infopane.h"
#include "shell/confirmclosedlg.h"
#include "shell/enginemode.h"
#include "shell/enginemodetimeout.h"
#include "shell/mainsplitter.h"
#include "shell/selectiontracker.h"
#include "shell/toolbar.h"
#include "views/viewmanager.h"

namespace plonix {

namespace {

constexpr const char* o_Window = "Window";
constexpr const char* o_Configuration = "Configuration";
constexpr const char* o_InEngineMode = "InEngineMode";
constexpr const char* o_WasTheMaster = "WasTheMaster";

MainWindow* s_MainWindow = nullptr;

MenuState CurrentMenuState()
{
    return {.connected = Messenger::IsConnected(), .administrator = IsAdministratorMode()};
}

const char* OptionOf(WindowPart part)
{
    switch (part) {
    case WindowPart::InfoPane: return "InfoPane";
    case WindowPart::Toolbar: return "Toolbar";
    case WindowPart::StatusBar: return "StatusBar";
    }
    return "";
}

/// Loads the job files that are dropped on the window.
class JobFileTarget : public wxFileDropTarget {
    bool OnDropFiles(wxCoord, wxCoord, const wxArrayString& names) override
    {
        const bool submit =
            PlonixApp::GetOptions().GetValue(o_Configuration, "DropImmediate", true);
        for (const wxString& name : names) {
            const Path file(FromWx(name));
            if (file.Extension() %= "pj")
                LoadJobFile(file, submit);
        }
        return true;
    }
};

/// The first field gets the space that the others do not need.
class FarmStatusBar : public wxStatusBar {
public:
    FarmStatusBar(wxWindow* parent, wxWindowID id, long style, const wxString& name)
        : wxStatusBar(parent, id, style, name)
    {
        UseSchemeColors();
    }

    void UseSchemeColors()
    {
        SetForegroundColour(wxpGetColor(ColorName::Text));
        SetBackgroundColour(wxpGetColor(ColorName::WindowBGLighter));
        Refresh();
    }

    void FitFields()
    {
        std::vector<int> widths{-1};
        for (int i = 1; i < GetFieldsCount(); ++i)
            widths.push_back(GetTextExtent(GetStatusText(i)).x + GetCharHeight());
        SetStatusWidths(widths.size(), widths.data());
    }

private:
    /// Before the window is shown, a field can have no width, and GTK rejects its rectangle.
    void DoUpdateStatusText(int) override { Refresh(); }
};

/// Runs the command of a key before the focused control sees the key: Ctrl+Up changes a priority
/// and does not move the selection. Text boxes and text viewers keep their keys.
bool RunAccelerator(const wxMenu& menu, const wxAcceleratorEntry& key)
{
    for (wxMenuItem* const item : menu.GetMenuItems()) {
        if (item->GetSubMenu() && RunAccelerator(*item->GetSubMenu(), key))
            return true;
        const std::unique_ptr<wxAcceleratorEntry> accelerator(item->GetAccel());
        if (!accelerator || *accelerator != key)
            continue;
        const MenuRow* const row = FindCommand(item->GetId());
        if (row && (!row->enabled || row->enabled())) {
            RunCommand(item->GetId());
            return true;
        }
        // Alt+V, for example, then opens the View menu.
        return key.GetFlags() != wxACCEL_ALT;
    }
    return false;
}

}

/// Restarts the timeout of the engine mode when the user does something in any window.
class MainWindow::ActivityFilter : public wxEventFilter {
public:
    ActivityFilter() { wxEvtHandler::AddFilter(this); }
    ~ActivityFilter() override { wxEvtHandler::RemoveFilter(this); }

    int FilterEvent(wxEvent& event) override
    {
        const wxEventType type = event.GetEventType();
        if (type == wxEVT_KEY_DOWN || type == wxEVT_LEFT_DOWN || type == wxEVT_RIGHT_DOWN
            || type == wxEVT_MENU)
            RestartEngineModeTimeout();
        return Event_Skip;
    }
};

MainWindow::MainWindow(const wxString& title, const wxSize& size)
    : wxPlonixFrame(title, wxPoint(0, 0), size),
      m_EngineModeTimeout(std::make_unique<EngineModeTimeout>())
{
    const wxWindowUpdateLocker freeze(this);
    s_MainWindow = this;
    SetIcon(wxIcon(ToWx(File::GetAppDir() / "Commands/Plonix.png"), wxBITMAP_TYPE_PNG));
    SetDropTarget(new JobFileTarget);
    LoadWindowPosition();
    if (PlonixApp::GetOptions().GetValue("Setup", "AlwaysAdministrate", false))
        SetAdministratorMode(true);

    SetMenuBar(new wxMenuBar);
    BuildStatusBar();
    BuildPanes();
    BuildMenusNow();
    m_ActivityFilter = std::make_unique<ActivityFilter>();

    Bind(wxEVT_MENU, &MainWindow::OnCommand, this);
    Bind(wxEVT_UPDATE_UI, &MainWindow::OnUpdateUI, this);
    Bind(wxEVT_CHAR_HOOK, &MainWindow::OnCharHook, this);
    Bind(wxEVT_LIST_ITEM_SELECTED, &SelectionTracker::OnSelected, m_Selection.get());
    Bind(wxEVT_LIST_ITEM_DESELECTED, &SelectionTracker::OnDeselected, m_Selection.get());
    Bind(wxEVT_LIST_ITEM_RIGHT_CLICK, &MainWindow::OnRightClick, this);
    Bind(wxEVT_LIST_COL_RIGHT_CLICK, &MainWindow::OnRightClickColumn, this);
    Bind(wxEVT_IDLE, &MainWindow::OnIdle, this);
    Bind(wxEVT_ACTIVATE, &MainWindow::OnActivate, this);
    Bind(wxEVT_CLOSE_WINDOW, &MainWindow::OnClose, this);
    Bind(wxEVT_SYS_COLOUR_CHANGED, &MainWindow::OnSysColorChange, this);
    m_SearchTimer.Bind(wxEVT_TIMER, &MainWindow::OnSearchTimer, this);

    const bool engineMode =
        PlonixApp::GetOptions().GetValue(o_Configuration, o_InEngineMode, false);
    ShowPane(engineMode ? Pane::EngineMode : Pane::Searching);
    FinishedBuilding();
}

MainWindow::~MainWindow()
{
    s_MainWindow = nullptr;
}

MainWindow* MainWindow::Get()
{
    return s_MainWindow;
}

// Panes

void MainWindow::BuildPanes()
{
    const auto text = [this](const wxString& label, bool bold = false) {
        return InfoPanel::NewStatic(this, label, bold, /*italic=*/false, bold ? 2 : 0);
    };

    m_Toolbar = new wxPlonixToolbar(this);
    m_Toolbar->Show(PlonixApp::GetOptions().GetValue(o_Window, "Toolbar", true));

    m_ConnectionProblem = text("");
    m_ConnectionProblem->SetFGColor(ColorName::TextOrange);
    m_ConnectionProblem->Hide();
    m_SearchingPane = NewMessagePane(
        {text(_("Hi!"), /*bold=*/true),
         text(_("I'm currently searching for the Master. It may take me a minute to find one.")),
         text(_("If I seem to be having trouble, try using the options in the System Menu.")),
         text(_("Thank you for your patience.")), m_ConnectionProblem});

    m_Splitter = new MainSplitter(this);
    m_Selection = std::make_unique<SelectionTracker>(m_Splitter->GetInfoPane());

    m_EngineModePane = NewMessagePane(
        {text(_("Engine Mode"), /*bold=*/true),
         text(_("This machine is running just as an Engine.")),
         text(_("This conserves resources for rendering, but you cannot see or control things and\n"
                "this machine may not be available as a Master automatically.")),
         text(_("To return to normal operation, use the Connect option in the System menu.")),
         text(_("To change the system timeout to enter Engine Mode, use the Administator Options")),
         text(_("To change how your machine enters Engine Mode, use the PlonixGui Options."))});

    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(m_Toolbar, wxSizerFlags().Expand());
    for (wxWindow* const pane :
         {m_SearchingPane, static_cast<wxWindow*>(m_Splitter), m_EngineModePane})
        sizer->Add(pane, wxSizerFlags(1).Expand());
    SetSizer(sizer);
}

/// A panel with lines of text in its middle.
wxWindow* MainWindow::NewMessagePane(std::initializer_list<wxpStaticText*> lines)
{
    auto* const panel = new wxpPanel(this);
    auto* const column = new wxBoxSizer(wxVERTICAL);
    column->AddStretchSpacer(1);
    for (wxpStaticText* const line : lines) {
        line->Reparent(panel);
        column->Add(line, wxSizerFlags().Border(wxBOTTOM, 10));
    }
    column->AddStretchSpacer(2);

    auto* const row = new wxBoxSizer(wxHORIZONTAL);
    row->AddStretchSpacer(1);
    row->Add(column, wxSizerFlags().Expand());
    row->AddStretchSpacer(1);
    panel->SetSizer(row);
    return panel;
}

void MainWindow::ShowPane(Pane pane)
{
    constexpr int k_UsualSearch = 10'000; // milliseconds

    // Engine mode ends the connection itself, so its end is no reason to search for a master.
    if (pane == Pane::Searching
        && PlonixApp::GetOptions().GetValue(o_Configuration, o_InEngineMode, false))
        return;

    // Not frozen: while the window appears, GTK would keep showing the old pane.
    m_Selection->Cancel();
    if (wxWindow* const focus = FindFocus();
        m_Pane == Pane::Farm && m_Splitter->IsDescendant(focus))
        m_FarmFocus = focus;
    m_Pane = pane;
    if (pane == Pane::Searching && !m_ConnectionProblem->IsShown())
        m_SearchTimer.Start(k_UsualSearch);
    m_SearchingPane->Show(pane == Pane::Searching);
    m_Splitter->Show(pane == Pane::Farm);
    m_EngineModePane->Show(pane == Pane::EngineMode);
    if (pane == Pane::Farm) {
        m_FirstRun = false;
        m_SearchTimer.Stop();
        m_ConnectionProblem->Hide();
        RestartEngineModeTimeout();
        if (Messenger::MasterID() == Platform::GetUniqueSystemID())
            PlonixApp::GetOptions().SetValue(o_Configuration, o_WasTheMaster, true);
        else
            PlonixApp::GetOptions().ClearKey(o_Configuration, o_WasTheMaster);
    }
    SetTitlebar();
    Layout();
    m_FocusPane = true;
    // Later, because entering the engine mode still empties the info pane, which takes the focus.
    if (IsActive())
        CallAfter([this] { FocusPane(); });
}

/// Gives the focus to the pane, once after it has been shown. If no window had it, the keys of the menus
/// would do nothing.
void MainWindow::FocusPane()
{
    if (!std::exchange(m_FocusPane, false))
        return;
    if (m_Pane != Pane::Farm)
        return (m_Pane == Pane::EngineMode ? m_EngineModePane : m_SearchingPane)->SetFocus();
    if (!m_FarmFocus)
        return GetViews().FocusView();
    auto* const text = dynamic_cast<wxTextEntry*>(m_FarmFocus.get());
    const long position = text ? text->GetInsertionPoint() : 0;
    m_FarmFocus->SetFocus();
    if (text)
        text->SetInsertionPoint(position); // the focus has selected all text
}

/// Says where no master answers. The user can change the addresses meanwhile.
void MainWindow::OnSearchTimer(wxTimerEvent&)
{
    String places;
    for (const Path& address : Messenger::MasterAddresses())
        places += (places.Empty() ? "" : ", ")
            + (address == "*" ? String("in this network") : "at " + address);
    SetConnectionProblem(
        ToWx(SFormat("No Master answers %s. Check that PlonixMaster is running, and that no "
                     "firewall blocks port %u.",
                     places.c_str(), Messenger::MasterPort())));
}

void MainWindow::ShowConnectionProblem(const wxString& problem)
{
    m_SearchTimer.Stop(); // whose reason is only a guess
    SetConnectionProblem(problem);
}

void MainWindow::SetConnectionProblem(const wxString& problem)
{
    constexpr int k_TextWidth = 600; // the window may not have its size yet
    m_ConnectionProblem->SetLabelText(problem);
    m_ConnectionProblem->Wrap(k_TextWidth);
    m_ConnectionProblem->Show(!problem.empty());
    m_SearchingPane->Layout();
}

void MainWindow::SetTitlebar()
{
    wxString title = "PlonixGui - " + ToWx(Application::GetApplication()->GetMachineName());
    if (m_Pane == Pane::EngineMode)
        title += _(" [ Engine Mode ]");
    else if (IsAdministratorMode())
        title += _(" [ Administrator Mode ]");
    SetTitle(title);
}

// Status bar

wxStatusBar* MainWindow::OnCreateStatusBar(int number, long style, wxWindowID id,
                                           const wxString& name)
{
    auto* const bar = new FarmStatusBar(this, id, style, name);
    bar->SetFieldsCount(number);
    return bar;
}

void MainWindow::BuildStatusBar()
{
    CreateStatusBar(3, wxSTB_DEFAULT_STYLE & ~wxSTB_SIZEGRIP);
    GetStatusBar()->Show(PlonixApp::GetOptions().GetValue(o_Window, "StatusBar", true));
    UpdateStatusBar();
}

void MainWindow::UpdateStatusBar()
{
    const bool connected = Messenger::IsConnected();
    if (!IsMenuOpen()) // an open menu shows its help there
        SetStatusText(ToWx(FarmStatus::GetText()), 0);
    SetStatusText(IsAdministratorMode() ? _("Administrator Mode") : wxString(), 1);
    SetStatusText(
        connected ? _("Connected to ") + ToWx(Messenger::MasterMachineName()) : wxString(), 2);
    static_cast<FarmStatusBar*>(GetStatusBar())->FitFields();
}

void MainWindow::OnSysColorChange(wxSysColourChangedEvent& event)
{
    event.Skip();
    static_cast<FarmStatusBar*>(GetStatusBar())->UseSchemeColors();
}

// Menus and commands

void MainWindow::RebuildMenus()
{
    m_MenusOutdated = true;
    wxWakeUpIdle();
}

void MainWindow::BuildMenusNow()
{
    m_MenusOutdated = false;
    const wxWindowUpdateLocker freeze(this);
    const MenuState state = CurrentMenuState();
    BuildMenuBar(*GetMenuBar(), state);
    m_Toolbar->Rebuild(state);
    SetTitlebar();
    UpdateStatusBar();
    Layout();
}

void MainWindow::OnCommand(wxCommandEvent& event)
{
    if (!RunCommand(event.GetId()))
        event.Skip();
}

void MainWindow::OnUpdateUI(wxUpdateUIEvent& event)
{
    const MenuRow* const row = FindCommand(event.GetId());
    if (!row)
        return event.Skip();
    event.Enable(!row->enabled || row->enabled());
    if (row->checked)
        event.Check(row->checked(event.GetId()));
}

void MainWindow::OnCharHook(wxKeyEvent& event)
{
    // The keys of the other frames, which are children of this one, arrive here too.
    auto* const source = dynamic_cast<wxWindow*>(event.GetEventObject());
    if (wxGetTopLevelParent(source) != this || dynamic_cast<wxTextEntry*>(FindFocus())
        || dynamic_cast<wxTextLineCtrl*>(FindFocus()))
        return event.Skip();
    const int modifiers = (event.ControlDown() ? wxACCEL_CTRL : 0)
        | (event.AltDown() ? wxACCEL_ALT : 0) | (event.ShiftDown() ? wxACCEL_SHIFT : 0);
    const wxAcceleratorEntry key(modifiers, event.GetKeyCode());
    for (size_t i = 0; i < GetMenuBar()->GetMenuCount(); ++i) {
        if (RunAccelerator(*GetMenuBar()->GetMenu(i), key))
            return;
    }
    // GTK itself would give the key to the disabled command.
    if (modifiers != wxACCEL_ALT || !OpenMenuByLetter(*this, event.GetKeyCode()))
        event.Skip();
}

void MainWindow::OnRightClick(wxListEvent& event)
{
    if (auto* const list = dynamic_cast<ListCtrlBase*>(event.GetEventObject()))
        ShowListMenu(*list, event.GetPoint());
}

void MainWindow::OnRightClickColumn(wxListEvent& event)
{
    auto* const list = dynamic_cast<ListCtrlBase*>(event.GetEventObject());
    if (list && !m_Splitter->GetInfoPane().IsDescendant(list))
        ShowColumnMenu(*list, event.GetColumn());
}

void MainWindow::OnActivate(wxActivateEvent& event)
{
    event.Skip();
    if (event.GetActive())
        CallAfter([this] { FocusPane(); }); // after GTK has set the focus itself
}

void MainWindow::OnIdle(wxIdleEvent& event)
{
    event.Skip();
    const bool modal = wxPlonixDlg::IsModalShown();
    if (m_MenusOutdated && !modal && !IsMenuOpen())
        BuildMenusNow();
    if (modal)
        RestartEngineModeTimeout(); // native dialogs do not report the user's activity
    else if (m_EngineModeTimeout->HasExpired(Time::CurrentTime()))
        EnterEngineMode();
}

// Parts

ViewManager& MainWindow::GetViews()
{
    return m_Splitter->GetViews();
}

bool MainWindow::IsPartShown(WindowPart part) const
{
    switch (part) {
    case WindowPart::InfoPane: return m_Splitter->IsInfoPaneShown();
    case WindowPart::Toolbar: return m_Toolbar->IsShown();
    case WindowPart::StatusBar: return GetStatusBar()->IsShown();
    }
    return false;
}

void MainWindow::ShowPart(WindowPart part, bool show)
{
    if (part == WindowPart::InfoPane)
        return m_Splitter->ShowInfoPane(show);

    wxWindow* const window =
        part == WindowPart::Toolbar ? static_cast<wxWindow*>(m_Toolbar) : GetStatusBar();
    window->Show(show);
    SendSizeEvent();
    PlonixApp::GetOptions().SetValue(o_Window, OptionOf(part), show);
}

// Closing

void MainWindow::OnClose(wxCloseEvent& event)
{
    // A program that was asked to stop does not ask the user.
    if (Executable::GetExecutable()->Running()
        && (!JobDlg::MayCloseAll() || !ConfirmCloseDlg::Confirm(this)))
        return event.Veto();

    wxPlonixApp::DisableMessageProcessing();
    m_EngineModeTimeout->Suspend();
    m_Selection->Cancel();
    SaveWindowPosition();
    Hide();
    wxPlonixDlg::CloseAll([this] {
        m_Splitter->GetInfoPane().SetToNone();
        StopEngineModePipe();
        m_ActivityFilter.reset();
        CloseOtherFrames();
        Destroy();
    });
}

/// Frames store their places when they are closed, not when they are destroyed with this window.
void MainWindow::CloseOtherFrames()
{
    const wxWindowList children = GetChildren();
    for (wxWindow* const child : children) {
        if (auto* const frame = dynamic_cast<wxPlonixFrame*>(child))
            frame->Close(/*force=*/true);
    }
}

// What lower directories ask of the window

void RebuildMenus()
{
    if (s_MainWindow)
        s_MainWindow->RebuildMenus();
}

void RestartEngineModeTimeout()
{
    if (s_MainWindow)
        s_MainWindow->GetEngineModeTimeout().Reset(Time::CurrentTime());
}

ViewManager* GetViewManager()
{
    return s_MainWindow ? &s_MainWindow->GetViews() : nullptr;
}

bool IsShown(WindowPart part)
{
    return s_MainWindow && s_MainWindow->IsPartShown(part);
}

void Show(WindowPart part, bool show)
{
    s_MainWindow->ShowPart(part, show);
}

bool CanStepSelection(int direction)
{
    if (!s_MainWindow)
        return false;
    const SelectionHistory& history = s_MainWindow->GetSelectionTracker().History();
    return direction < 0 ? history.HasPrevious() : history.HasNext();
}

void StepSelection(int direction)
{
    SelectionTracker& tracker = s_MainWindow->GetSelectionTracker();
    if (direction < 0)
        tracker.SelectPrevious();
    else
        tracker.SelectNext();
}

}
