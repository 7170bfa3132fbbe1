#pragma once

#include <memory>

#include <wx/timer.h>

#include <wx/wxplonixframe.h>
#include <zelk/exception.h>
#include <zelk/path.h>

class wxIconizeEvent;

namespace plonix {
using namespace zelk;

class Notification;
class TaskBarIcon;
class Vivizu;
class wxpButton;
class wxpCheckBox;
class wxpListCtrl;
class wxpPanel;
class wxpStaticText;

/// The main window: the list of rules, or the reason why there is no connection. Row i of the list
/// shows rule i.
///
/// It can be hidden to the system tray. On a desktop without a tray it is only minimised.
class VivizuWindow : public wxPlonixFrame {
public:
    explicit VivizuWindow(Vivizu& program);
    ~VivizuWindow() override;

    void AddItem(const Notification& rule);
    void SetItem(int row, const Notification& rule);
    void DeleteItem(int row);

    /// Sets what the "Enable Notifications" box shows.
    void SetEnabled(bool enabled);
    void ShowConnected(bool connected);
    /// Shows why there is no connection.
    void ShowConnectionProblem(const wxString& problem);
    /// Shows the window, also if it is minimised or hidden.
    void Restore();

private:
    struct ButtonRow;
    static const ButtonRow k_Buttons[];

    wxpPanel* CreateMainInterface();
    wxpPanel* CreateDisconnected();
    void ShowFirst();
    void ShowMinimised();

    void DoAdd();
    void DoCopy();
    void DoEdit();
    void DoRemove();
    void DoLoad();
    void DoSave();
    void DoHide();

    void OnItemSelected();
    void FitColumn(int column, const wxString& text);
    void OnColumnSize();
    void OnIconize(wxIconizeEvent& event);
    void OnCloseWindow(wxCloseEvent& event);
    void SizeHasChanged(const wxSize& size, const wxSize& before, bool restoring) override;
    void PositionHasChanged(const wxPoint& position, const wxPoint& before) override;

    std::shared_ptr<Notification> FirstSelected() const;
    void ReportFailure(const wxString& what, const Path& file, const Exception& e);

    Vivizu& m_Program;
    wxpListCtrl* m_List = nullptr;
    std::vector<wxpButton*> m_ButtonControls; // in the order of k_Buttons
    wxpCheckBox* m_EnableBox = nullptr;
    wxpPanel* m_MainPage = nullptr;
    wxpPanel* m_WaitingPage = nullptr;
    wxpStaticText* m_WaitingText = nullptr;
    std::unique_ptr<TaskBarIcon> m_TrayIcon;
    wxTimer m_TrayCheck;
};

}
