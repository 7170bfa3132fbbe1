#include "notificationdlg.h"

#include <wx/msgdlg.h>
#include <wx/sizer.h>

#include <plonix/plonixapp.h>
#include <wx/wxpbutton.h>
#include <wx/wxpcheckbox.h>
#include <wx/wxpcombobox.h>
#include <wx/wxpradiobutton.h>
#include <wx/wxpstatictext.h>
#include <wx/wxptextctrl.h>

#include "actionsettingsdlg.h"
#include "fields.h"
#include "notification.h"

namespace plonix {
namespace {

constexpr const char* k_Section = "NotificationDlg";

/// Returns the values that the user accepted last.
Notification RememberedRule()
{
    OptionsFile& options = PlonixApp::GetOptions();
    Notification rule;
    rule.Enabled = options.GetValue(k_Section, "Enabled", true);
    rule.AllJobs = options.GetValue(k_Section, "AllJobs", true);
    rule.Parameter = options.GetValue(k_Section, "Parameter", String::Null);
    rule.Comparison = options.GetValue(k_Section, "Comparison", rule.Comparison);
    rule.Value = options.GetValue(k_Section, "Value", String::Null);
    rule.Event = options.GetValue(k_Section, "Event", rule.Event);
    rule.OneTime = options.GetValue(k_Section, "OneTime", false);
    rule.Action = options.GetValue(k_Section, "Action", rule.Action);
    return rule;
}

void RememberRule(const Notification& rule)
{
    OptionsFile& options = PlonixApp::GetOptions();
    const OptionsFile::PauseAutoWrite pause(options);
    options.SetValue(k_Section, "Enabled", rule.Enabled);
    options.SetValue(k_Section, "AllJobs", rule.AllJobs);
    options.SetValue(k_Section, "Parameter", rule.Parameter);
    options.SetValue(k_Section, "Comparison", rule.Comparison);
    options.SetValue(k_Section, "Value", rule.Value);
    options.SetValue(k_Section, "Event", rule.Event);
    options.SetValue(k_Section, "OneTime", rule.OneTime);
    options.SetValue(k_Section, "Action", rule.Action);
}

}

NotificationDlg::NotificationDlg(wxWindow* parent, std::shared_ptr<Notification> rule)
    : wxPlonixDlg(parent, _("Notification Information"), k_Section, /*modal=*/true),
      m_Rule(std::move(rule))
{
    CreateControls();
    SetValues(m_Rule ? *m_Rule : RememberedRule());
}

NotificationDlg::~NotificationDlg() = default;

void NotificationDlg::CreateControls()
{
    const wxSizerFlags label = wxSizerFlags().Align(wxALIGN_RIGHT | wxALIGN_CENTRE_VERTICAL);
    wxBoxSizer* sizer = StartControls();
    auto* grid = new wxFlexGridSizer(/*columns=*/2, /*gap=*/{5, 10});
    grid->AddGrowableCol(1);
    sizer->Add(grid, wxSizerFlags(1).Expand().Border(wxALL, 5));

    const auto addChoice = [&](int id, const wxString& text,
                               std::initializer_list<const char*> entries) {
        auto* choice =
            new wxpChoice(this, id, wxDefaultPosition, wxDefaultSize, Translated(entries));
        grid->Add(NewStatic(text), label);
        grid->Add(choice, wxSizerFlags().Expand());
        return choice;
    };

    m_Enabled = new wxpCheckBox(this, 112, {});
    grid->Add(NewStatic(_("Enabled:")), label);
    grid->Add(m_Enabled, wxSizerFlags().Expand());

    grid->Add(NewStatic(_("Job Filter:")), label);
    grid->Add(CreateFilter(), wxSizerFlags().Expand());

    m_Event = std::make_unique<NumberField>(addChoice(
        106, _("Event:"),
        {wxTRANSLATE("Job Created"), wxTRANSLATE("Job Updated"), wxTRANSLATE("Job Paused"),
         wxTRANSLATE("Job Resumed"), wxTRANSLATE("Job First Started"), wxTRANSLATE("Work Assigned"),
         wxTRANSLATE("Work Started"), wxTRANSLATE("Work Updated"), wxTRANSLATE("Work Finished"),
         wxTRANSLATE("Work Finished Successfully"), wxTRANSLATE("Work Finished Unsuccessfully"),
         wxTRANSLATE("Job Finished"), wxTRANSLATE("Job Deleted")}));
    m_Repeat = std::make_unique<NumberField>(
        addChoice(107, _("Notification:"),
                  {wxTRANSLATE("Notify for all Jobs that meet our criteria"),
                   wxTRANSLATE("Notify one time and then remove this notification")}));
    wxpChoice* action = addChoice(108, _("Action:"),
                                  {wxTRANSLATE("Display a message"), wxTRANSLATE("Play a sound"),
                                   wxTRANSLATE("Send an email"), wxTRANSLATE("Execute a command"),
                                   wxTRANSLATE("Save the Job")});
    action->Bind(wxEVT_COMBOBOX, [this](wxCommandEvent&) { OnChangeAction(); });
    m_Action = std::make_unique<NumberField>(action);

    m_SettingLabel = NewStatic(_("long commandline"));
    grid->Add(m_SettingLabel, label);
    auto* row = new wxBoxSizer(wxHORIZONTAL);
    auto* setting = new wxpTextCtrl(this, 110);
    m_Setting = std::make_unique<TextField>(setting);
    auto* configure = new wxpButton(this, 111, _("Settings..."));
    configure->Bind(wxEVT_BUTTON, [this](wxCommandEvent&) { DoActionConfig(); });
    row->Add(setting, wxSizerFlags(1).CentreVertical());
    row->Add(configure);
    grid->Add(row, wxSizerFlags().Expand());

    m_EmailHint =
        NewStatic(_("Vivizu cannot send emails itself. Choose \"Execute a command\" and enter "
                    "a mail program."));
    sizer->Add(m_EmailHint, wxSizerFlags().Border());
    AddButtons(sizer);
}

wxSizer* NotificationDlg::CreateFilter()
{
    m_AllJobs =
        new wxpRadioButton(this, 101, _("All Jobs"), wxDefaultPosition, wxDefaultSize, wxRB_GROUP);
    m_OnlyJobs = new wxpRadioButton(this, 102, _("Only Jobs Where:"));
    for (wxpRadioButton* button : {m_AllJobs, m_OnlyJobs})
        button->Bind(wxEVT_RADIOBUTTON, [this](wxCommandEvent&) { OnChangeFilter(); });

    wxArrayString parameters;
    for (const char* name : {"Creator", "TypeString", "Pool", "Scene", "Project", "Executable"})
        parameters.push_back(name);
    auto* parameter = new wxpComboBox(this, 103, {}, wxDefaultPosition, wxDefaultSize, parameters);
    auto* comparison =
        new wxpChoice(this, 104, wxDefaultPosition, wxDefaultSize,
                      Translated({"is", "is not", "contains", "starts with", "ends with"}));
    auto* value = new wxpTextCtrl(this, 105);
    m_Parameter = std::make_unique<TextField>(parameter);
    m_Comparison = std::make_unique<NumberField>(comparison);
    m_Value = std::make_unique<TextField>(value);
    m_FilterControls = {parameter, comparison, value};

    auto* kinds = new wxBoxSizer(wxHORIZONTAL);
    kinds->Add(m_AllJobs, wxSizerFlags().Expand().Border(wxBOTTOM, 2));
    kinds->AddSpacer(5);
    kinds->Add(m_OnlyJobs, wxSizerFlags().Expand().Border(wxBOTTOM, 2));

    auto* condition = new wxBoxSizer(wxHORIZONTAL);
    condition->Add(parameter, wxSizerFlags(1));
    condition->Add(comparison, wxSizerFlags().Border(wxLEFT | wxRIGHT, 5));
    condition->Add(value, wxSizerFlags(2));

    auto* filter = new wxBoxSizer(wxVERTICAL);
    filter->Add(kinds);
    filter->Add(condition, wxSizerFlags(1).Expand());
    return filter;
}

void NotificationDlg::SetValues(const Notification& rule)
{
    m_Settings = rule.Settings;
    m_Enabled->SetValue(rule.Enabled);
    (rule.AllJobs ? m_AllJobs : m_OnlyJobs)->SetValue(true);
    m_Parameter->Set(rule.Parameter);
    m_Comparison->Set(rule.Comparison);
    m_Value->Set(rule.Value);
    m_Event->Set(rule.Event);
    m_Repeat->Set(rule.OneTime);
    m_Action->Set(rule.Action);
    OnChangeFilter();
    OnChangeAction();
}

Notification NotificationDlg::GetValues() const
{
    Notification rule;
    rule.Enabled = m_Enabled->GetValue();
    rule.AllJobs = m_AllJobs->GetValue();
    rule.Parameter = m_Parameter->Get();
    rule.Comparison = m_Comparison->Get();
    rule.Value = m_Value->Get();
    rule.Event = m_Event->Get();
    rule.OneTime = m_Repeat->Get() != 0;
    rule.Action = m_Action->Get();
    const ActionSettings* action = ActionSettings::Find(rule.Action);
    rule.Settings = action ? EnteredSettings(*action) : m_Settings;
    return rule;
}

bool NotificationDlg::TransferDataFromWindow()
{
    const Notification rule = GetValues();
    if (!rule.AllJobs && rule.Parameter.Empty()) {
        wxMessageBox(_("No job would pass this filter. Enter the job parameter to compare, for "
                       "example Creator, or choose \"All Jobs\"."),
                     GetTitle(), wxOK, this);
        m_FilterControls.front()->SetFocus();
        return false;
    }
    RememberRule(rule);
    if (!m_Rule)
        m_Rule = std::make_shared<Notification>();
    *m_Rule = rule;
    return true;
}

void NotificationDlg::OnChangeFilter()
{
    for (wxWindow* control : m_FilterControls)
        control->Enable(m_OnlyJobs->GetValue());
}

void NotificationDlg::OnChangeAction()
{
    const ActionSettings* action = ActionSettings::Find(m_Action->Get());
    if (!action)
        return;
    m_SettingLabel->SetLabel(wxGetTranslation(action->mainLabel));
    m_Setting->Set(MainSetting(*action));
    m_EmailHint->Show(m_Action->Get() == RuleAction::Email);
    Layout();
    Refresh();
}

String NotificationDlg::MainSetting(const ActionSettings& action) const
{
    const auto setting = m_Settings.find(action.Main().key);
    return setting == m_Settings.end() ? action.Remembered().at(action.Main().key)
                                       : setting->second;
}

Settings NotificationDlg::EnteredSettings(const ActionSettings& action) const
{
    Settings settings = m_Settings.empty() ? action.Remembered() : m_Settings;
    const String text = m_Setting->Get();
    // Entering a sound file means that it is to be played.
    if (m_Action->Get() == RuleAction::Sound && text != MainSetting(action))
        settings[k_DefaultSound] = String(text.Empty() ? "1" : "0");
    settings[action.Main().key] = text;
    return settings;
}

void NotificationDlg::DoActionConfig()
{
    const int number = m_Action->Get();
    const auto dialog = ActionSettingsDlg::Create(number, this);
    if (!dialog)
        return;
    const ActionSettings& action = *ActionSettings::Find(number);
    dialog->SetSettings(EnteredSettings(action));
    if (!dialog->ShowModal())
        return;

    for (const auto& [key, value] : dialog->GetSettings())
        m_Settings[key] = value;
    m_Setting->Set(m_Settings[action.Main().key]);
}

}
