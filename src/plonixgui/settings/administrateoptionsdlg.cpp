#include "settings/administrateoptionsdlg.h"

#include <wx/intl.h>
#include <wx/msgdlg.h>
#include <wx/sizer.h>

#include <plonix/clientmessages.h>
#include <plonix/messenger.h>
#include <plonix/plonixapp.h>
#include <plonix/settingmessages.h>
#include <plonix/setupoptions.h>
#include <wx/wxptextctrl.h>
#include <zelk/optionsfile.h>

#include "farm/administratormode.h"

namespace plonix {
namespace {

constexpr const char* o_AlwaysAdministrate = "AlwaysAdministrate";
constexpr const char* k_UnknownPassword = "          "; // what the box shows instead of it

}

AdministrateOptionsDlg::AdministrateOptionsDlg(wxWindow* parent, const vector<Preset>& presets,
                                               const String& current)
    : wxPlonixDlg(parent, _("Administrate Options"), "AdministrateOptionsDlg", /*modal=*/true),
      m_Form(this)
{
    m_Form.AddCheckBox(_("Always start this client in Administrate mode"),
                       PlonixApp::GetOptions().GetValue(o_Setup, o_AlwaysAdministrate, false),
                       [](const String& value) {
                           PlonixApp::GetOptions().SetValue(o_Setup, o_AlwaysAdministrate,
                                                            value == "1");
                       });
    const auto store = [this](const char* key) {
        return [this, key](const String& value) { m_Changes[o_Setup][key] = value; };
    };
    m_Password = m_Form.AddText(
        _("Administrate Password:"), k_UnknownPassword,
        [this](const String& value) {
            m_Changes[o_Setup]["Administrate"] = std::to_string(AdministrateHash(value));
        },
        wxTE_PASSWORD);
    // Wherever a click has put the cursor, typing must replace all of the placeholder.
    m_Password->Bind(wxEVT_UPDATE_UI, [this](wxUpdateUIEvent&) {
        if (m_Password->HasFocus() && m_Password->GetValue() == k_UnknownPassword
            && m_Password->GetStringSelection() != k_UnknownPassword)
            m_Password->SelectAll();
    });
    m_Form.AddText(_("System Message:"), Messenger::MasterMessage(), store("WelcomeMessage"));
    const auto master = Messenger::MasterInfo();
    m_Form.AddNumber(_("Engine Mode Idle Time:"),
                     master ? String(std::to_string(master->m_IdleTimeout)) : String(),
                     _("minutes"), {}, store("IdleTimeout"));

    vector<wxString> labels{_("Select a Preset")};
    int selected = 0;
    for (const Preset& preset : presets) {
        if (preset.value == current && !current.Empty())
            selected = static_cast<int>(labels.size());
        labels.push_back(preset.label);
    }
    m_Form.AddChoice(_("Default View Preset:"), labels, selected,
                     [this, presets](const String& index) {
                         if (index.Int() > 0)
                             m_Changes["ViewPresets"]["Default"] = presets[index.Int() - 1].value;
                     });

    wxBoxSizer* const sizer = StartControls();
    sizer->Add(m_Form.GetSizer(), wxSizerFlags(1).Expand().Border());
    sizer->SetMinSize(600, -1);
    AddButtons(sizer);
}

bool AdministrateOptionsDlg::Validate()
{
    if (!ConfirmConnected(this) || !ConfirmUnusable(this, m_Form.GetUnusable()))
        return false;
    return !m_Password->IsEmpty()
        || wxMessageBox(_("You have set the Administrator password to an empty password. Is this "
                          "OK?"),
                        _("Administrator"), wxYES_NO, this)
        == wxYES;
}

void AdministrateOptionsDlg::SendOptions()
{
    m_Form.Save();
    for (const auto& [section, values] : m_Changes) {
        const auto message = SetMasterOptionsMsg::Create();
        message->m_Section = section;
        message->m_Values = {values.begin(), values.end()};
        Messenger::Send(message);
    }
}

}
