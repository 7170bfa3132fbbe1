#include "jobs/zjobdlg.h"

#include <wx/activityindicator.h>
#include <wx/app.h>
#include <wx/intl.h>
#include <wx/sizer.h>

#include <plonix/archivemessages.h>
#include <plonix/messenger.h>
#include <wx/openwindows.h>
#include <wx/windowhelpers.h>
#include <wx/wxconfirmdlg.h>
#include <wx/wxpbutton.h>
#include <wx/wxplonixapp.h>
#include <wx/wxplonixmessagebox.h>
#include <wx/wxppanel.h>
#include <wx/wxpstatictext.h>

#include "lists/filterrow.h"
#include "lists/zjoblistctrl.h"

namespace plonix {
namespace {

constexpr const char* o_Section =
    "ArhivedJobManager"; // spelled like this in existing options files
constexpr int k_RefreshPause = 3000; // milliseconds

}

ZjobDlg::ZjobDlg() : wxPlonixFrame(_("Archived Job Manager"))
{
    CreateControls();
    ConnectMessages();
    for (const auto& change : {wxPLONIX_CONNECT_EVENT, wxPLONIX_DISCONNECT_EVENT})
        wxTheApp->Bind(change, &ZjobDlg::OnConnectionChanged, this);
    m_RefreshPause.Bind(wxEVT_TIMER, [this](wxTimerEvent&) { m_Refresh->Enable(); });
    Bind(wxEVT_CLOSE_WINDOW, [this](wxCloseEvent& event) {
        event.Skip();
        wxSaveWindowPos(this, o_Section);
    });

    SetClientSize(700, 500); // unless the user has chosen another size
    wxSetWindowPos(this, o_Section);
    Refresh();
    m_List->SetFocus();
    Show();
    wxOpenUserWindow(this, "Archived Job Manager");
}

ZjobDlg::~ZjobDlg()
{
    DisconnectAll();
}

void ZjobDlg::CreateControls()
{
    auto* const panel = new wxpPanel(this);
    m_Activity = new wxActivityIndicator(panel);
    m_State = new wxpStaticText(panel, wxID_ANY, "");
    auto* const state = new wxBoxSizer(wxHORIZONTAL);
    state->Add(m_Activity, wxSizerFlags().CentreVertical().Border(wxRIGHT));
    state->Add(m_State, wxSizerFlags().CentreVertical());

    wxSizer* const filter =
        NewFilterRow(panel, _("Type here to filter the list below by the job name or date"),
                     [this](const vector<String>& words) { m_List->SetFilter(words); });
    m_List = new ZjobListCtrl(panel);

    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(state, wxSizerFlags().Expand().Border());
    sizer->Add(filter, wxSizerFlags().Expand().Border());
    sizer->Add(m_List, wxSizerFlags(1).Expand().Border(wxLEFT | wxRIGHT));
    panel->SetSizer(sizer);
    sizer->Add(CreateButtons(), wxSizerFlags().Expand().Border());
}

wxBoxSizer* ZjobDlg::CreateButtons()
{
    wxWindow* const panel = m_List->GetParent();
    auto* const row = new wxBoxSizer(wxHORIZONTAL);
    m_Refresh = new wxpButton(panel, wxID_ANY, _("Refresh List"));
    m_Refresh->Bind(wxEVT_BUTTON, [this](wxCommandEvent&) { Refresh(); });
    row->Add(m_Refresh, wxSizerFlags(1));
    row->AddStretchSpacer();
    const auto add = [&](const wxString& label, void (ZjobDlg::*send)()) {
        auto* const button = new wxpButton(panel, wxID_ANY, label);
        button->Bind(wxEVT_BUTTON, [this, send](wxCommandEvent&) { (this->*send)(); });
        button->Bind(wxEVT_UPDATE_UI,
                     [this](wxUpdateUIEvent& event) { event.Enable(m_List->HasSelection()); });
        row->Add(button, wxSizerFlags(1).Border(wxLEFT));
    };
    add(_("Restore Archive"), &ZjobDlg::SendSelected<ReviveJobMsg>);
    add(_("Remove Archive"), &ZjobDlg::SendSelected<DeleteZjobMsg>);
    return row;
}

void ZjobDlg::ConnectMessages()
{
    ZjobsStartMsg::s_Signal.Connect(this, [this](auto&) {
        if (!m_Receiving)
            return;
        m_List->RemoveAll();
        ShowState(_("Receiving list from the Master"));
    });
    ZjobsMsg::s_Signal.Connect(this, [this](auto& message) { m_List->AddZjob(message); });
    ZjobsEndMsg::s_Signal.Connect(this, [this](auto&) {
        if (!std::exchange(m_Receiving, false))
            return;
        ShowState(m_List->CountZjobs() == 0 ? _("There are no archived jobs") : wxString());
        CallAfter([this] { // messages must not wait for the user
            wxPlonixMessageBox(_("The Master has finished sending the archived jobs"),
                               "ZjobDlg-done", this);
        });
    });
}

void ZjobDlg::ShowState(const wxString& state)
{
    m_State->SetLabel(state);
    if (m_Receiving)
        m_Activity->Start();
    else
        m_Activity->Stop();
    m_Activity->Show(m_Receiving);
    m_State->Show(!state.empty());
    m_List->GetParent()->Layout();
}

/// The rest of a list is lost with the connection.
void ZjobDlg::OnConnectionChanged(wxCommandEvent& event)
{
    event.Skip();
    if (m_Receiving)
        RequestList();
}

void ZjobDlg::RequestList()
{
    if (Messenger::IsConnected()) // else the next connection requests it
        Messenger::Send(GetZjobsMsg::Create());
    ShowState(_("Waiting for list from the Master"));
}

void ZjobDlg::Refresh()
{
    if (m_Receiving && Messenger::IsConnected()) {
        wxConfirmDlg question(
            this, _("The master is already sending data.\n Are you sure you want to start over?"),
            "ZjobDlg-refresh", /*withCancel=*/true);
        question.SetOK(_("Yes"));
        question.SetCancel(_("No"));
        if (!question.Confirm())
            return;
    }
    m_Receiving = true;
    RequestList();
    m_Refresh->Disable();
    m_RefreshPause.StartOnce(k_RefreshPause);
}

template <class Request>
void ZjobDlg::SendSelected()
{
    for (const UID& job : m_List->GetSelectedIDs()) {
        Messenger::Send(Request::Create(job));
        m_List->RemoveZjob(job);
    }
    m_List->SetFocus(); // without a selection, the pressed button is disabled and loses it
}

}
