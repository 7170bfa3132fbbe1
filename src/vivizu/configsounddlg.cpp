#include "configsounddlg.h"

#include <thread>

#include <wx/sizer.h>

#include <wx/filedialogs.h>
#include <wx/wxpbutton.h>
#include <wx/wxpcheckbox.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>

#include "notification.h"
#include "sound.h"

namespace plonix {

ConfigSoundDlg::ConfigSoundDlg(wxWindow* parent)
    : ActionSettingsDlg(parent, _("Configure Sound Notification"), RuleAction::Sound)
{
    wxBoxSizer* sizer = StartControls();
    sizer->Add(NewStatic(_("Sound:")), wxSizerFlags().Border(wxTOP | wxLEFT, 5));
    m_Default = new wxpCheckBox(this, 401, _("Use default"));
    m_Default->Bind(wxEVT_CHECKBOX, [this](wxCommandEvent&) { UpdateControls(); });
    sizer->Add(m_Default, wxSizerFlags().Border(wxALL, 5));

    auto* row = new wxBoxSizer(wxHORIZONTAL);
    m_File = NewTextBox(402);
    m_File->SetMinSize({300, -1});
    auto* browse = new wxpButton(this, 403, "...", wxDefaultPosition, wxDefaultSize, wxBU_EXACTFIT);
    browse->Bind(wxEVT_BUTTON, [this](wxCommandEvent&) { OnBrowse(); });
    row->Add(m_File, wxSizerFlags(1).Expand());
    row->Add(browse, wxSizerFlags().Expand());
    sizer->Add(row, wxSizerFlags().Expand().Border(wxALL, 5));

    auto* play = new wxpButton(this, 404, _("Play Sound"));
    play->Bind(wxEVT_BUTTON, [this](wxCommandEvent&) { OnPlay(); });
    sizer->Add(play, wxSizerFlags().Expand().Border(wxALL, 5));
    AddButtons(sizer);

    AddField(k_DefaultSound, m_Default);
    AddField(k_SoundFile, m_File);
}

void ConfigSoundDlg::SetSettings(const Settings& settings)
{
    ActionSettingsDlg::SetSettings(settings);
    if (m_File->IsEmpty())
        m_Default->SetValue(true);
    UpdateControls();
}

void ConfigSoundDlg::UpdateControls()
{
    m_File->Enable(!m_Default->GetValue());
}

void ConfigSoundDlg::OnBrowse()
{
    const Path file = AskForFile(this, FilePurpose::Open, {.prompt = _("Select a Sound File")});
    if (!file.Empty())
        m_File->ChangeValue(ToWx(file));
}

void ConfigSoundDlg::OnPlay()
{
    const Path file = m_Default->GetValue() ? Path() : Path(FromWx(m_File->GetValue()));
    // A file server may not answer.
    std::thread(PlaySoundFile, file, WindowRef(this)).detach();
}

}
