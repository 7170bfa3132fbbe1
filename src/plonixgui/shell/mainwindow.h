#pragma once

#include <wx/timer.h>
#include <wx/weakref.h>
#include <wx/wxplonixframe.h>

#include "farm/windows.h"

class wxListEvent;

namespace plonix {

class EngineModeTimeout;
class MainSplitter;
class SelectionTracker;
class ViewManager;
class wxPlonixToolbar;
class wxpStaticText;

/// The client's main window: menus, toolbar, status bar, and one of three panes.
class MainWindow : public wxPlonixFrame {
public:
    enum class Pane { Searching, Farm, EngineMode };

    MainWindow(const wxString& title, const wxSize& size);
    ~MainWindow() override;

    /// Null before the window exists.
    static MainWindow* Get();

    Pane GetPane() const { return m_Pane; }
    /// Nothing but Reconnect ends engine mode.
    void ShowPane(Pane pane);
    /// Says in the searching pane why the client cannot connect.
    void ShowConnectionProblem(const wxString& problem);

    /// Rebuilds menus and toolbar as soon as no menu and no modal dialog is open.
    void RebuildMenus();
    void SetTitlebar();
    /// True until the user's first connection.
    bool IsFirstRun() const { return m_FirstRun; }
    void SetFirstRun() { m_FirstRun = true; }
    /// Shows the master's name, or nothing, and the counts of the farm.
    void UpdateStatusBar();

    ViewManager& GetViews();
    SelectionTracker& GetSelectionTracker() { return *m_Selection; }
    EngineModeTimeout& GetEngineModeTimeout() { return *m_EngineModeTimeout; }

    bool IsPartShown(WindowPart part) const;
    void ShowPart(WindowPart part, bool show);

private:
    class ActivityFilter;

    wxStatusBar* OnCreateStatusBar(int number, long style, wxWindowID id,
                                   const wxString& name) override;
    void BuildStatusBar();
    void BuildPanes();
    void FocusPane();
    void OnSearchTimer(wxTimerEvent&);
    void SetConnectionProblem(const wxString& problem);
    void BuildMenusNow();
    wxWindow* NewMessagePane(std::initializer_list<wxpStaticText*> lines);

    void OnCommand(wxCommandEvent& event);
    void OnUpdateUI(wxUpdateUIEvent& event);
    void OnCharHook(wxKeyEvent& event);
    void OnRightClick(wxListEvent& event);
    void OnRightClickColumn(wxListEvent& event);
    void OnActivate(wxActivateEvent& event);
    void OnIdle(wxIdleEvent& event);
    void OnClose(wxCloseEvent& event);
    void CloseOtherFrames();
    void OnSysColorChange(wxSysColourChangedEvent& event);

    Pane m_Pane = Pane::Searching;
    bool m_FirstRun = false;
    bool m_MenusOutdated = true;
    wxPlonixToolbar* m_Toolbar = nullptr;
    MainSplitter* m_Splitter = nullptr;
    wxWeakRef<wxWindow> m_FarmFocus; // what had the focus when the farm was last shown
    bool m_FocusPane = false; // not before the user returns: he may be typing in another window
    wxWindow* m_SearchingPane = nullptr;
    wxpStaticText* m_ConnectionProblem = nullptr;
    wxTimer m_SearchTimer;
    wxWindow* m_EngineModePane = nullptr;
    std::unique_ptr<SelectionTracker> m_Selection;
    std::unique_ptr<EngineModeTimeout> m_EngineModeTimeout;
    std::unique_ptr<ActivityFilter> m_ActivityFilter;
};

}
