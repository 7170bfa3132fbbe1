#include "vivizuwindow.h"

#include <wx/display.h>
#include <wx/msgdlg.h>
#include <wx/sizer.h>
#include <wx/taskbar.h>

#include <plonix/messenger.h>
#include <wx/filedialogs.h>
#include <wx/wxconfirmdlg.h>
#include <wx/wxpbutton.h>
#include <wx/wxpcheckbox.h>
#include <wx/wxplistctrl.h>
#include <wx/wxplonixapp.h>
#include <wx/wxplonixmessagebox.h>
#include <wx/wxppanel.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <zelk/executable.h>
#include <zelk/inifile.h>

#include "notification.h"
#include "notificationdlg.h"
#include "programicon.h"
#include "taskbaricon.h"
#include "vivizu.h"

namespace plonix {
namespace {

constexpr int k_Border = 5;
constexpr const char* k_Position = "Position";
constexpr const char* k_Hide = "Hide";
constexpr const char* k_FileTypes =
    "Vivizu Action File (*.pa)|*.pa|INI File (*.ini)|*.ini|All Files(*.*)|*.*";

/// The headers are also the option keys of the widths.
constexpr const char* k_Columns[] = {wxTRANSLATE("Jobs"), wxTRANSLATE("Event"),
                                     wxTRANSLATE("Action")};

/// Draws disabled rules in a reddish color that can be read in every color scheme.
class RuleList final : public wxpListCtrl {
public:
    RuleList(wxWindow* parent, const NotificationList& rules) : wxpListCtrl(parent), m_Rules(rules)
    {
    }

    using wxpListCtrl::GetCellPadding;

private:
    wxColour GetRowColor(int row) const override
    {
        if (row >= std::ssize(m_Rules.Rules()) || m_Rules.Rules()[row]->Enabled)
            return wxpListCtrl::GetRowColor(row);
        const bool onDark = wxpGetColor(ColorName::Text).GetLuminance() > 0.5;
        return onDark ? wxColour(224, 144, 144) : wxColour(127, 63, 63);
    }

    const NotificationList& m_Rules;
};

}

struct VivizuWindow::ButtonRow {
    int id;
    const char* label;
    void (VivizuWindow::*handler)();
    size_t minSelected = 0;
    size_t maxSelected = std::numeric_limits<size_t>::max();
};

const VivizuWindow::ButtonRow VivizuWindow::k_Buttons[] = {
    {1001, wxTRANSLATE("Add Notification"), &VivizuWindow::DoAdd},
    {1002, wxTRANSLATE("Copy Notification"), &VivizuWindow::DoCopy, 1, 1},
    {1003, wxTRANSLATE("Edit Notification"), &VivizuWindow::DoEdit, 1, 1},
    {1004, wxTRANSLATE("Remove Notification"), &VivizuWindow::DoRemove, 1},
    {1007, wxTRANSLATE("Load Notifications"), &VivizuWindow::DoLoad},
    {1008, wxTRANSLATE("Save Notifications"), &VivizuWindow::DoSave, 1},
};

VivizuWindow::VivizuWindow(Vivizu& program) : wxPlonixFrame("Vivizu"), m_Program(program)
{
    SetIcon(GetProgramIcon());

    auto* sizer = new wxBoxSizer(wxHORIZONTAL);
    m_MainPage = CreateMainInterface();
    m_WaitingPage = CreateDisconnected();
    sizer->Add(m_MainPage, wxSizerFlags(1).Expand());
    sizer->Add(m_WaitingPage, wxSizerFlags(1).Expand());
    SetSizer(sizer);
    SetMinClientSize({400, 420});
    SetClientSize({600, 420});
    Notification rule;
    for (rule.Event = RuleEvent::Created; rule.Event <= RuleEvent::Deleted; ++rule.Event)
        FitColumn(1, wxGetTranslation(rule.GetEventString()));
    for (rule.Action = RuleAction::Message; rule.Action <= RuleAction::Save; ++rule.Action)
        FitColumn(2, wxGetTranslation(rule.GetActionString()));
    LoadWindowPosition(k_Position);

    m_TrayIcon = std::make_unique<TaskBarIcon>(program);
    if (!m_TrayIcon->SetIcon(GetProgramIcon(), _("Plonix Vivizu")))
        wxMessageBox(_("Could not set icon."), _("Message"), wxOK | wxCENTRE);

    Bind(wxEVT_ICONIZE, &VivizuWindow::OnIconize, this);
    Bind(wxEVT_CLOSE_WINDOW, &VivizuWindow::OnCloseWindow, this);
    Bind(wxPLONIX_CONNECT_EVENT, [this](wxCommandEvent&) { ShowConnected(true); });
    Bind(wxPLONIX_DISCONNECT_EVENT, [this](wxCommandEvent&) { ShowConnected(false); });

    OnItemSelected();
    ShowConnected(Messenger::IsConnected());
    ShowFirst();
    FinishedBuilding();
}

VivizuWindow::~VivizuWindow() = default;

void VivizuWindow::ShowFirst()
{
    const bool hidden = PlonixApp::GetOptions().GetValue(k_Position, k_Hide, false);
    if (!hidden)
        Show();
    else if (!wxTaskBarIcon::IsAvailable())
        ShowMinimised();

    // The desktop's panel may end while the window is hidden.
    m_TrayCheck.Bind(wxEVT_TIMER, [this](wxTimerEvent&) {
        if (!IsShown() && !wxTaskBarIcon::IsAvailable())
            ShowMinimised();
    });
    m_TrayCheck.Start(5000);
}

void VivizuWindow::ShowMinimised()
{
    Iconize();
    Show();
}

wxpPanel* VivizuWindow::CreateMainInterface()
{
    auto* page = new wxpPanel(this);
    auto* sizer = new wxBoxSizer(wxHORIZONTAL);
    page->SetSizer(sizer);

    m_List = new RuleList(page, m_Program.Notifications());
    constexpr int k_ColumnWidth = 130; // see FitColumn
    for (int i = 0; i < std::ssize(k_Columns); ++i) {
        const int width = PlonixApp::GetOptions().GetValue(k_Position, k_Columns[i], k_ColumnWidth);
        m_List->InsertColumn(i, wxGetTranslation(k_Columns[i]), /*type=*/0, width);
    }
    // The list's own handlers must run first.
    page->Bind(wxEVT_LIST_ITEM_SELECTED, [this](wxListEvent&) { OnItemSelected(); });
    page->Bind(wxEVT_LIST_ITEM_DESELECTED, [this](wxListEvent&) { OnItemSelected(); });
    page->Bind(wxEVT_LIST_ITEM_ACTIVATED, [this](wxListEvent&) { DoEdit(); });
    page->Bind(wxEVT_LIST_COL_END_DRAG, [this](wxListEvent&) { OnColumnSize(); });
    sizer->Add(m_List, wxSizerFlags(1).Expand().Border(wxALL, k_Border));

    auto* buttons = new wxBoxSizer(wxVERTICAL);
    for (const ButtonRow& row : k_Buttons) {
        auto* button = new wxpButton(page, row.id, wxGetTranslation(row.label));
        button->Bind(wxEVT_BUTTON, [this, &row](wxCommandEvent&) { (this->*row.handler)(); });
        buttons->Add(button, wxSizerFlags().Expand().Border(wxBOTTOM, 2));
        m_ButtonControls.push_back(button);
    }
    buttons->AddStretchSpacer();

    m_EnableBox = new wxpCheckBox(page, 1006, _("Enable Notifications"));
    m_EnableBox->SetValue(m_Program.IsEnabled());
    m_EnableBox->Bind(wxEVT_CHECKBOX, [this](wxCommandEvent&) { m_Program.ToggleEnabled(); });
    buttons->Add(m_EnableBox, wxSizerFlags().Expand());
    buttons->AddSpacer(k_Border);

    auto* hide = new wxpButton(page, 1005, _("Hide"));
    hide->Bind(wxEVT_BUTTON, [this](wxCommandEvent&) { DoHide(); });
    buttons->Add(hide, wxSizerFlags().Expand());
    sizer->Add(buttons, wxSizerFlags().Expand().Border(wxTOP | wxBOTTOM | wxRIGHT, k_Border));
    return page;
}

wxpPanel* VivizuWindow::CreateDisconnected()
{
    auto* page = new wxpPanel(this);
    auto* sizer = new wxBoxSizer(wxVERTICAL);
    page->SetSizer(sizer);
    m_WaitingText = new wxpStaticText(page, wxID_ANY, _("Waiting for the Master"),
                                      wxDefaultPosition, wxDefaultSize, wxALIGN_CENTRE_HORIZONTAL);
    sizer->AddStretchSpacer(2);
    sizer->Add(m_WaitingText, wxSizerFlags(1).Centre());
    sizer->AddStretchSpacer(3);
    return page;
}

void VivizuWindow::ShowConnected(bool connected)
{
    if (connected)
        m_WaitingText->SetLabel(_("Waiting for the Master"));
    Freeze();
    m_MainPage->Show(connected);
    m_WaitingPage->Show(!connected);
    Layout();
    Thaw();
}

void VivizuWindow::ShowConnectionProblem(const wxString& problem)
{
    m_WaitingText->SetLabelText(problem);
    m_WaitingText->Wrap(m_WaitingPage->GetClientSize().x - 2 * k_Border);
    m_WaitingPage->Layout();
}

void VivizuWindow::SetEnabled(bool enabled)
{
    m_EnableBox->SetValue(enabled);
}

// The list

void VivizuWindow::AddItem(const Notification& rule)
{
    SetItem(static_cast<int>(m_List->InsertItem(m_List->GetItemCount())), rule);
}

void VivizuWindow::SetItem(int row, const Notification& rule)
{
    m_List->SetItem(row, 0, rule.GetJobsString());
    FitColumn(0, ToWx(rule.GetJobsString()));
    m_List->SetItem(row, 1, FromWx(wxGetTranslation(rule.GetEventString())));
    m_List->SetItem(row, 2, FromWx(wxGetTranslation(rule.GetActionString())));
    m_List->SetItemFont(row, rule.Enabled ? m_List->GetFont() : m_List->GetFont().Italic());
}

void VivizuWindow::DeleteItem(int row)
{
    m_List->DeleteItem(row);
    OnItemSelected();
}

void VivizuWindow::OnItemSelected()
{
    const size_t selected = m_List->GetSelectedItemCount();
    for (size_t i = 0; i < m_ButtonControls.size(); ++i) {
        const ButtonRow& row = k_Buttons[i];
        m_ButtonControls[i]->Enable(selected >= row.minSelected && selected <= row.maxSelected);
    }
}

/// Makes a column wide enough for a string, unless the user has chosen its width. The window grows with
/// it until the user has chosen a size.
void VivizuWindow::FitColumn(int column, const wxString& text)
{
    const OptionsFile& options = PlonixApp::GetOptions();
    const int width = m_List->GetColumnWidth(column);
    const int needed = m_List->GetTextExtent(text).x + 4 * RuleList::GetCellPadding();
    const int widest = wxDisplay(this).GetClientArea().width / 2; // so that the window fits
    const int missing = std::min(needed, widest) - width;
    if (missing <= 0 || options.HasKey(k_Position, k_Columns[column]))
        return;
    m_List->SetColumnWidth(column, width + missing);
    if (!options.HasKey(k_Position, "Window"))
        SetClientSize(GetClientSize() + wxSize(missing, 0));
}

void VivizuWindow::OnColumnSize()
{
    OptionsFile& options = PlonixApp::GetOptions();
    const OptionsFile::PauseAutoWrite pause(options);
    for (int i = 0; i < std::ssize(k_Columns); ++i)
        options.SetValue(k_Position, k_Columns[i], m_List->GetColumnWidth(i));
}

std::shared_ptr<Notification> VivizuWindow::FirstSelected() const
{
    const int row = m_List->GetNextItem(-1);
    return row < 0 ? nullptr : m_Program.Notifications().Rules()[row];
}

// The commands

void VivizuWindow::DoAdd()
{
    NotificationDlg dialog(this, nullptr);
    if (dialog.ShowModal())
        m_Program.Notifications().Add(dialog.Rule());
}

void VivizuWindow::DoCopy()
{
    if (const auto rule = FirstSelected())
        m_Program.Notifications().Add(std::make_shared<Notification>(*rule));
}

void VivizuWindow::DoEdit()
{
    const auto rule = FirstSelected();
    if (!rule || !NotificationDlg(this, rule).ShowModal())
        return;

    // A rule that fires only once may have fired and disappeared meanwhile.
    NotificationList& rules = m_Program.Notifications();
    const int row = rules.Find(rule);
    if (row < 0)
        return rules.Add(rule);
    SetItem(row, *rule);
    rules.Save();
}

void VivizuWindow::DoRemove()
{
    for (int row = m_List->GetNextItem(-1); row >= 0; row = m_List->GetNextItem(row - 1))
        m_Program.Notifications().Remove(row);
}

void VivizuWindow::DoSave()
{
    const Path path = AskForFile(this, FilePurpose::Save,
                                 {.prompt = _("Select a file for the selected notifications"),
                                  .wildcard = k_FileTypes,
                                  .extension = "pa"});
    if (path.Empty())
        return;

    try {
        IniFile file;
        for (int row = -1; (row = m_List->GetNextItem(row)) >= 0;)
            m_Program.Notifications().Rules()[row]->Save(file);
        file.Save(path);
    } catch (const Exception& e) {
        ReportFailure(_("Failed to save Vivizu actions to the file:\n"), path, e);
    }
}

void VivizuWindow::DoLoad()
{
    const Path path = AskForFile(
        this, FilePurpose::Open,
        {.prompt = _("Select a file to load"), .wildcard = k_FileTypes, .extension = "pa"});
    if (path.Empty())
        return;

    try {
        IniFile file(path);
        while (file.SetNextSection()) {
            const auto rule = std::make_shared<Notification>();
            rule->Load(file);
            m_Program.Notifications().Add(rule);
        }
    } catch (const Exception& e) {
        ReportFailure(_("Failed to load Vivizu actions from the file:\n"), path, e);
    }
}

void VivizuWindow::ReportFailure(const wxString& what, const Path& file, const Exception& e)
{
    wxMessageBox(what + ToWx(file + "\n\n" + ReasonOf(e)), _("Message"), wxOK | wxCENTRE, this);
}

// Hiding and closing

void VivizuWindow::DoHide()
{
    Iconize();
}

void VivizuWindow::OnIconize(wxIconizeEvent& event)
{
    event.Skip();
    // GTK reports a window as restored when it is hidden.
    if (!IsShown())
        return;

    // The tray icon could not bring back a modal dialog, which is hidden with its parent.
    if (event.IsIconized() && wxTaskBarIcon::IsAvailable() && !wxPlonixDlg::IsModalShown())
        Hide();
    PlonixApp::GetOptions().SetValue(k_Position, k_Hide, event.IsIconized());
}

void VivizuWindow::Restore()
{
    Iconize(false);
    Show();
    Raise();
    wxPlonixDlg::RaiseModal();
    PlonixApp::GetOptions().SetValue(k_Position, k_Hide, false);
}

void VivizuWindow::OnCloseWindow(wxCloseEvent& event)
{
    const bool stopping = !Executable::GetExecutable()->Running();
    if (!stopping
        && !wxConfirmDlg(this,
                         _("Are you sure you want to close Vivizu?\n"
                           "Actions on this machine will no longer be executed."),
                         "CloseVivizu", /*withCancel=*/true)
                .Confirm()) {
        if (event.CanVeto())
            event.Veto();
        return;
    }
    Destroy();
}

void VivizuWindow::SizeHasChanged(const wxSize&, const wxSize&, bool)
{
    SaveWindowPosition(k_Position);
}

void VivizuWindow::PositionHasChanged(const wxPoint&, const wxPoint&)
{
    SaveWindowPosition(k_Position);
}

}
