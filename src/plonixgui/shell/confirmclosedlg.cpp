#include "shell/confirmclosedlg.h"

#include <wx/intl.h>
#include <wx/sizer.h>

#include <plonix/plonixapp.h>
#include <wx/wxpcheckbox.h>
#include <wx/wxppanel.h>
#include <wx/wxpstatictext.h>
#include <zelk/optionsfile.h>

namespace plonix {

namespace {

constexpr const char* o_Configuration = "Configuration";
constexpr const char* o_StartEngine = "StartEngine";
constexpr const char* o_StartMaster = "StartMaster";
constexpr const char* o_Confirm = "Confirm";
constexpr const char* o_ConfirmClose = "ConfirmClose";

/// Values of the options that start the programs of this machine.
enum Disposition { k_StopWithClient = 1, k_LeaveRunning = 2 };

int GetDisposition(const char* option)
{
    return PlonixApp::GetOptions().GetValue(o_Configuration, option, int(k_StopWithClient));
}

/// A program that the user does not want to start at all stays that way.
void StoreDisposition(const char* option, bool leaveRunning)
{
    if (leaveRunning != (GetDisposition(option) == k_LeaveRunning)) {
        PlonixApp::GetOptions().SetValue(o_Configuration, option,
                                         int(leaveRunning ? k_LeaveRunning : k_StopWithClient));
    }
}

}

bool ConfirmCloseDlg::Confirm(wxWindow* parent)
{
    if (PlonixApp::GetOptions().GetValue(o_Confirm, o_ConfirmClose, false))
        return true;
    ConfirmCloseDlg dialog(parent);
    if (!dialog.ShowModal())
        return false;
    dialog.Store();
    return true;
}

ConfirmCloseDlg::ConfirmCloseDlg(wxWindow* parent)
    : wxPlonixDlg(parent, _("Confirm Close"), o_ConfirmClose, /*modal=*/true)
{
    wxBoxSizer* const sizer = StartControls();
    wxpStaticText* const question =
        NewStatic(_("Are you sure you want to quit Plonix?"), /*bold=*/true, /*italic=*/false, 3);
    question->SetFGColor(ColorName::TextOrange);
    sizer->Add(question, wxSizerFlags().Centre().Border(wxLEFT | wxRIGHT | wxTOP, 20));
    sizer->AddSpacer(5);
    sizer->Add(NewStatic(_("Quitting may affect your rendering network")),
               wxSizerFlags().Centre().Border(wxLEFT | wxRIGHT | wxBOTTOM, 20));

    const wxSizerFlags wide = wxSizerFlags().Expand().Border(wxLEFT | wxRIGHT, 10);
    sizer->Add(NewStaticLine(_("Components")), wide);
    sizer->AddSpacer(10);
    m_KeepEngine = AddComponent(sizer, _("Leave the Engine running"),
                                _("If checked, this machine will still be able to render jobs"),
                                o_StartEngine);
    m_KeepMaster = AddComponent(
        sizer, _("Leave the Master running"),
        _("If checked, this machine will still be able to manage the system"), o_StartMaster);

    sizer->Add(NewLine(), wide);
    sizer->AddSpacer(10);
    auto* const row = new wxBoxSizer(wxHORIZONTAL);
    m_DoNotAsk = new wxpCheckBox(this, wxID_ANY, _("Don't ask me again"));
    row->Add(m_DoNotAsk, wxSizerFlags().CentreVertical());
    row->AddStretchSpacer();
    AddButtons(row, /*ownRow=*/false);
    sizer->Add(row, wide);
    sizer->AddSpacer(5);
    Fit();
    CentreOnParent();
}

wxpCheckBox* ConfirmCloseDlg::AddComponent(wxSizer* sizer, const wxString& label,
                                           const wxString& explanation, const char* option)
{
    auto* const box = new wxpCheckBox(this, wxID_ANY, label);
    box->SetValue(GetDisposition(option) == k_LeaveRunning);
    sizer->Add(box, wxSizerFlags().Border(wxLEFT | wxRIGHT, 10));
    sizer->AddSpacer(5);
    wxpStaticText* const text = NewStatic(explanation, /*bold=*/false, /*italic=*/true);
    text->SetFGColor(ColorName::TextGrey);
    sizer->Add(text, wxSizerFlags().Border(wxLEFT | wxRIGHT, 30)); // below the box's label
    sizer->AddSpacer(10);
    return box;
}

void ConfirmCloseDlg::Store() const
{
    StoreDisposition(o_StartEngine, m_KeepEngine->GetValue());
    StoreDisposition(o_StartMaster, m_KeepMaster->GetValue());
    PlonixApp::GetOptions().SetValue(o_Confirm, o_ConfirmClose, m_DoNotAsk->GetValue());
}

}
