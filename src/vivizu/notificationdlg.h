#pragma once

#include <memory>

#include <wx/wxplonixdlg.h>

#include "actionsettings.h"

namespace plonix {

class Notification;
class NumberField;
class TextField;
class wxpCheckBox;
class wxpRadioButton;
class wxpTextCtrl;

/// The editor of a rule. OK changes the rule, and remembers the values for the next new rule.
class NotificationDlg : public wxPlonixDlg {
public:
    /// Pass null to create a rule.
    NotificationDlg(wxWindow* parent, std::shared_ptr<Notification> rule);
    ~NotificationDlg() override;

    const std::shared_ptr<Notification>& Rule() const { return m_Rule; }

    bool TransferDataFromWindow() override;

private:
    void CreateControls();
    wxSizer* CreateFilter();
    void SetValues(const Notification& rule);
    Notification GetValues() const;

    void OnChangeFilter();
    void OnChangeAction();
    void DoActionConfig();

    /// Returns the action's main setting as the rule or, for a new rule, the user's last one has it.
    String MainSetting(const ActionSettings& action) const;
    /// Returns the settings with the text of the setting box.
    Settings EnteredSettings(const ActionSettings& action) const;

    std::shared_ptr<Notification> m_Rule;
    Settings m_Settings; // as last accepted; of all actions that the rule ever had

    wxpCheckBox* m_Enabled;
    wxpRadioButton* m_AllJobs;
    wxpRadioButton* m_OnlyJobs;
    std::vector<wxWindow*> m_FilterControls;
    std::unique_ptr<TextField> m_Parameter;
    std::unique_ptr<NumberField> m_Comparison;
    std::unique_ptr<TextField> m_Value;
    std::unique_ptr<NumberField> m_Event;
    std::unique_ptr<NumberField> m_Repeat;
    std::unique_ptr<NumberField> m_Action;
    wxpStaticText* m_SettingLabel;
    std::unique_ptr<TextField> m_Setting;
    wxpStaticText* m_EmailHint;
};

}
