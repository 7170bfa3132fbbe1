#include "configsavedlg.h"

#include <wx/sizer.h>

#include <wx/wxppanel.h>
#include <wx/wxpradiobutton.h>
#include <wx/wxpstatictext.h>
#include <wx/wxptextctrl.h>

#include "notification.h"

namespace plonix {

ConfigSaveDlg::ConfigSaveDlg(wxWindow* parent)
    : ActionSettingsDlg(parent, _("Configure Save Notification"), RuleAction::Save)
{
    const wxSizerFlags label = wxSizerFlags().Align(wxALIGN_RIGHT | wxALIGN_TOP);
    const auto newRadio = [this](int id, const wxString& text, long style = 0) {
        return new wxpRadioButton(this, id, text, wxDefaultPosition, wxDefaultSize, style);
    };

    wxBoxSizer* sizer = StartControls();
    wxFlexGridSizer* grid = AddGrid(sizer);
    grid->AddGrowableRow(2);

    auto* file = new wxBoxSizer(wxVERTICAL);
    wxpTextCtrl* name = NewTextBox(601);
    auto* overwrite = newRadio(602, _("Overwrite an existing file"), wxRB_GROUP);
    auto* append = newRadio(603, _("Append to an existing file"));
    file->Add(name, wxSizerFlags().Expand().Border(wxBOTTOM, 2));
    file->Add(overwrite, wxSizerFlags().Expand().Border(wxBOTTOM, 2));
    file->Add(append, wxSizerFlags().Expand().Border(wxBOTTOM, 5));
    file->Add(NewLine(), wxSizerFlags().Expand());
    grid->Add(NewStatic(_("Filename:")), label);
    grid->Add(file, wxSizerFlags(1).Expand());

    auto* what = new wxBoxSizer(wxVERTICAL);
    auto* standard = newRadio(604, _("Save a standard .PJ Plonix Job File"), wxRB_GROUP);
    m_Custom = newRadio(605, _("Save a custom text format file"));
    for (wxpRadioButton* button : {standard, m_Custom})
        button->Bind(wxEVT_RADIOBUTTON, [this](wxCommandEvent&) { UpdateControls(); });
    what->Add(standard, wxSizerFlags(1).Expand().Border(wxBOTTOM, 3));
    what->Add(m_Custom, wxSizerFlags(1).Expand());
    grid->Add(NewStatic(_("What to save:")), label);
    grid->Add(what, wxSizerFlags(1).Expand());

    m_Format = NewTextBox(606, wxTE_MULTILINE | wxTE_DONTWRAP | wxTE_PROCESS_TAB);
    grid->Add(NewStatic(_("Custom File Contents:")), label);
    grid->Add(m_Format, wxSizerFlags(1).Expand());
    AddButtons(sizer);

    AddField(k_SaveFilename, name);
    AddField(k_SaveAppend, overwrite, append);
    AddField(k_SaveCustom, standard, m_Custom);
    AddField(k_SaveCustomFormat, m_Format);
}

void ConfigSaveDlg::UpdateControls()
{
    m_Format->Enable(m_Custom->GetValue());
}

}
