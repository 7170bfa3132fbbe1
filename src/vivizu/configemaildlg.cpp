#include "configemaildlg.h"

#include <wx/sizer.h>

#include <wx/wxppanel.h>
#include <wx/wxpstatictext.h>
#include <wx/wxptextctrl.h>

#include "notification.h"

namespace plonix {
namespace {

struct TextRow {
    int id;
    const char* label;
    const char* key;
    long style = 0;
};

constexpr TextRow k_Mail[] = {
    {201, wxTRANSLATE("To:"), "To"},
    {202, wxTRANSLATE("From:"), "From"},
    {203, wxTRANSLATE("Subject:"), "Subject"},
};

constexpr TextRow k_Server[] = {
    {204, wxTRANSLATE("Host:"), "Host"},
    {205, wxTRANSLATE("Port:"), "Port"},
    {206, wxTRANSLATE("Username:"), "Username"},
    {207, wxTRANSLATE("Password:"), "Password", wxTE_PASSWORD},
};

}

ConfigEmailDlg::ConfigEmailDlg(wxWindow* parent)
    : ActionSettingsDlg(parent, _("Configure Email Notification"), RuleAction::Email)
{
    const wxSizerFlags label = wxSizerFlags().Align(wxALIGN_RIGHT | wxALIGN_CENTRE_VERTICAL);
    const auto addRows = [&](wxSizer* grid, std::span<const TextRow> rows, bool italic) {
        for (const TextRow& row : rows) {
            wxpTextCtrl* box = NewTextBox(row.id, row.style);
            grid->Add(NewStatic(wxGetTranslation(row.label), /*bold=*/false, italic), label);
            grid->Add(box, wxSizerFlags(1).Expand());
            AddField(row.key, box);
        }
    };

    wxBoxSizer* sizer = StartControls();
    wxFlexGridSizer* grid = AddGrid(sizer);
    addRows(grid, k_Mail, /*italic=*/false);

    auto* server = new wxFlexGridSizer(/*columns=*/2, /*gap=*/{5, 2});
    server->AddGrowableCol(1);
    addRows(server, k_Server, /*italic=*/true);
    grid->Add(NewStatic(_("Server:")), wxSizerFlags().Align(wxALIGN_RIGHT | wxALIGN_TOP));
    grid->Add(server, wxSizerFlags(1).Expand());

    sizer->AddSpacer(5);
    sizer->Add(NewLine(), wxSizerFlags().Expand());
    sizer->AddSpacer(5);
    wxpTextCtrl* message = NewTextBox(208, wxTE_MULTILINE);
    sizer->Add(NewStatic(_("Message:")), wxSizerFlags().Border(wxLEFT, 5));
    sizer->Add(message, wxSizerFlags(1).Expand().Border(wxALL, 5));
    AddField("EmailMessage", message);
    AddButtons(sizer);
}

}
