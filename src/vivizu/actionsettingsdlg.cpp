#include "actionsettingsdlg.h"

#include <wx/sizer.h>

#include <wx/wxpcheckbox.h>
#include <wx/wxpradiobutton.h>
#include <wx/wxptextctrl.h>

#include "configcommanddlg.h"
#include "configemaildlg.h"
#include "configmessagedlg.h"
#include "configsavedlg.h"
#include "configsounddlg.h"
#include "fields.h"
#include "notification.h"

namespace plonix {

std::unique_ptr<ActionSettingsDlg> ActionSettingsDlg::Create(int action, wxWindow* parent)
{
    switch (action) {
    case RuleAction::Message: return std::make_unique<ConfigMessageDlg>(parent);
    case RuleAction::Sound: return std::make_unique<ConfigSoundDlg>(parent);
    case RuleAction::Email: return std::make_unique<ConfigEmailDlg>(parent);
    case RuleAction::Command: return std::make_unique<ConfigCommandDlg>(parent);
    case RuleAction::Save: return std::make_unique<ConfigSaveDlg>(parent);
    default: return nullptr;
    }
}

ActionSettingsDlg::ActionSettingsDlg(wxWindow* parent, const wxString& title, int action)
    : wxPlonixDlg(parent, title, ActionSettings::Find(action)->section, /*modal=*/true),
      m_Action(*ActionSettings::Find(action))
{
}

void ActionSettingsDlg::SetSettings(const Settings& settings)
{
    const Settings remembered = m_Action.Remembered();
    for (const auto& [key, field] : m_Fields) {
        const auto setting = settings.find(key);
        field.set(setting == settings.end() ? remembered.at(key) : setting->second);
    }
    UpdateControls();
}

Settings ActionSettingsDlg::GetSettings() const
{
    Settings settings;
    for (const auto& [key, field] : m_Fields)
        settings[key] = field.get();
    return settings;
}

bool ActionSettingsDlg::TransferDataFromWindow()
{
    m_Action.Remember(GetSettings());
    return true;
}

void ActionSettingsDlg::AddField(const char* key, wxpTextCtrl* control)
{
    const auto field = std::make_shared<TextField>(control);
    m_Fields[key] = {[field](const String& value) { field->Set(value); },
                     [field] { return field->Get(); }};
}

void ActionSettingsDlg::AddField(const char* key, wxpCheckBox* control)
{
    m_Fields[key] = {[control](const String& value) { control->SetValue(value.Bool()); },
                     [control] { return control->GetValue() ? "1" : "0"; }};
}

void ActionSettingsDlg::AddField(const char* key, wxpChoice* control)
{
    const auto field = std::make_shared<NumberField>(control);
    // A flag that was written by hand may be a word.
    m_Fields[key] = {[field](const String& value) {
                         field->Set(value.ContainsOneOf("0123456789") ? value.Int() : value.Bool());
                     },
                     [field] { return String(std::to_string(field->Get())); }};
}

void ActionSettingsDlg::AddField(const char* key, wxpRadioButton* off, wxpRadioButton* on)
{
    m_Fields[key] = {[=](const String& value) { (value.Bool() ? on : off)->SetValue(true); },
                     [on] { return on->GetValue() ? "1" : "0"; }};
}

wxpTextCtrl* ActionSettingsDlg::NewTextBox(int id, long style)
{
    auto* box = new wxpTextCtrl(this, id, {}, wxDefaultPosition, wxDefaultSize, style);
    if (style & wxTE_MULTILINE)
        box->SetMinSize({350, 80});
    return box;
}

wxFlexGridSizer* ActionSettingsDlg::AddGrid(wxBoxSizer* sizer)
{
    auto* grid = new wxFlexGridSizer(/*columns=*/2, /*gap=*/{5, 5});
    grid->AddGrowableCol(1);
    sizer->Add(grid, wxSizerFlags(1).Expand().Border(wxALL, 5));
    return grid;
}

}
