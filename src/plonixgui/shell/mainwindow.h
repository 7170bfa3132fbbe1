#pragma once

#include <wx/wxplonixframe.h>

class wxSizer;

namespace plonix {

class EngineModeTimeout;
class MainSplitter;
class SelectionTracker;
class ViewManager;
class wxPlonixToolbar;

/// The client's main window: menus, toolbar, status bar, and one of three panes.
class MainWindow : public wxPlonixFrame {
public:
    enum class Pane { Searching, Farm, EngineMode };

    MainWindow(const wxString& title, const wxSize& size);
    ~MainWindow() override;

    /// Null before the window exists.
    static MainWindow* Get();

    Pane GetPane() const { return m_Pane; }
    void ShowPane(Pane pane);
    /// Says in the searching pane why the client cannot connect.
    void ShowKeyProblem(const wxString& problem);

    /// Rebuilds menus and toolbar as soon as no menu and no modal dialog is open.
    void RebuildMenus();
    void SetTitlebar();
    /// Shows the master's name, or nothing, and the counts of the farm.
    void UpdateStatusBar();

    // The view menu

    ViewManager& GetViews();
    bool IsInfoPaneShown() const;
    void ShowInfoPane(bool show);
    bool IsToolbarShown() const;
    void ShowToolbar(bool show);
    bool IsStatusBarShown() const;
    void ShowStatusBar(bool show);
    SelectionTracker& GetSelectionTracker() { return *m_Selection; }

private:
    void BuildStatusBar();
    void BuildPanes();
    void BuildMenusNow();

    void OnCommand(wxCommandEvent& event);
    void OnUpdateUI(wxUpdateUIEvent& event);
    void OnMenuOpen(wxMenuEvent& event);
    void OnMenuClose(wxMenuEvent& event);
    void OnCharHook(wxKeyEvent& event);
    void OnRightClick(wxListEvent& event);
    void OnRightClickColumn(wxListEvent& event);
    void OnIdle(wxIdleEvent& event);
    void OnClose(wxCloseEvent& event);
    void OnSysColorChange(wxSysColourChangedEvent& event);

    Pane m_Pane = Pane::Searching;
    bool m_MenusOutdated = true;
    wxPlonixToolbar* m_Toolbar = nullptr;
    MainSplitter* m_Splitter = nullptr;
    wxWindow* m_SearchingPane = nullptr;
    wxWindow* m_EngineModePane = nullptr;
    std::unique_ptr<SelectionTracker> m_Selection;
    std::unique_ptr<EngineModeTimeout> m_EngineModeTimeout;
};

}
