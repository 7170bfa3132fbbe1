#include "configcommanddlg.h"

#include <wx/sizer.h>

#include <wx/wxpstatictext.h>
#include <wx/wxptextctrl.h>

#include "fields.h"
#include "notification.h"

namespace plonix {

ConfigCommandDlg::ConfigCommandDlg(wxWindow* parent)
    : ActionSettingsDlg(parent, _("Configure Command Notification"), RuleAction::Command)
{
    wxBoxSizer* sizer = StartControls();
    wxFlexGridSizer* grid = AddGrid(sizer);
    grid->AddGrowableRow(0);

    wxpTextCtrl* command = NewTextBox(501, wxTE_MULTILINE);
    grid->Add(NewStatic(_("Command:")), wxSizerFlags().Align(wxALIGN_RIGHT | wxALIGN_TOP));
    grid->Add(command, wxSizerFlags().Expand());
    AddField(k_Command, command);

    const auto addChoice = [&](int id, const char* key, const wxString& label,
                               std::initializer_list<const char*> entries) {
        auto* choice =
            new wxpChoice(this, id, wxDefaultPosition, wxDefaultSize, Translated(entries));
        grid->Add(NewStatic(label), wxSizerFlags().Align(wxALIGN_RIGHT | wxALIGN_CENTRE_VERTICAL));
        grid->Add(choice, wxSizerFlags().Expand());
        AddField(key, choice);
    };
    addChoice(502, k_Priority, _("Priority:"),
              {wxTRANSLATE("Normal priority"), wxTRANSLATE("Low priority"),
               wxTRANSLATE("Idle priority")});
    addChoice(503, k_Visible, _("Visibility:"),
              {wxTRANSLATE("Hide the process"), wxTRANSLATE("Show the process")});
    addChoice(504, k_WaitFor, _("Synchronization:"),
              {wxTRANSLATE("Do not wait for finish"), wxTRANSLATE("Wait for process to finish")});
    AddButtons(sizer);
}

}
