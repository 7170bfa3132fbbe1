#include "configmessagedlg.h"

#include <wx/sizer.h>

#include <wx/wxpcheckbox.h>
#include <wx/wxpstatictext.h>
#include <wx/wxptextctrl.h>

#include "notification.h"

namespace plonix {

ConfigMessageDlg::ConfigMessageDlg(wxWindow* parent)
    : ActionSettingsDlg(parent, _("Configure Message Notification"), RuleAction::Message)
{
    wxBoxSizer* sizer = StartControls();
    sizer->Add(NewStatic(_("Message:")), wxSizerFlags().Border(wxTOP | wxLEFT, 5));
    sizer->AddSpacer(5);
    wxpTextCtrl* message = NewTextBox(301, wxTE_MULTILINE);
    sizer->Add(message, wxSizerFlags(1).Expand().Border(wxALL, 5));

    auto* row = new wxBoxSizer(wxHORIZONTAL);
    m_Closes = new wxpCheckBox(this, 302, _("Automatically close in"));
    m_Closes->Bind(wxEVT_CHECKBOX, [this](wxCommandEvent&) { UpdateControls(); });
    m_Timeout = NewTextBox(303);
    UseASCIIDigits(m_Timeout);
    row->Add(m_Closes, wxSizerFlags().CentreVertical());
    row->Add(m_Timeout, wxSizerFlags(1).CentreVertical().Border(wxLEFT | wxRIGHT, 3));
    row->Add(NewStatic(_("seconds")), wxSizerFlags().CentreVertical());
    sizer->Add(row, wxSizerFlags().Expand().Border(wxALL, 5));
    AddButtons(sizer);

    AddField(k_DisplayMessage, message);
    AddField(k_DoTimeout, m_Closes);
    AddField(k_Timeout, m_Timeout);
}

void ConfigMessageDlg::UpdateControls()
{
    m_Timeout->Enable(m_Closes->GetValue());
}

}
