#pragma once

#include <functional>
#include <memory>

#include <wx/wxplonixdlg.h>

#include "actionsettings.h"

class wxFlexGridSizer;

namespace plonix {

class wxpCheckBox;
class wxpChoice;
class wxpRadioButton;
class wxpTextCtrl;

/// The base class of the dialogs with the settings of an action. OK remembers the settings for the
/// next rule.
class ActionSettingsDlg : public wxPlonixDlg {
public:
    /// Returns null for an action without settings.
    static std::unique_ptr<ActionSettingsDlg> Create(int action, wxWindow* parent);

    /// Shows the values that the user entered last for missing settings.
    virtual void SetSettings(const Settings& settings);
    Settings GetSettings() const;

    bool TransferDataFromWindow() override;

protected:
    ActionSettingsDlg(wxWindow* parent, const wxString& title, int action);

    // Connect a control to a setting.

    void AddField(const char* key, wxpTextCtrl* control);
    void AddField(const char* key, wxpCheckBox* control);
    void AddField(const char* key, wxpChoice* control);
    void AddField(const char* key, wxpRadioButton* off, wxpRadioButton* on);

    wxpTextCtrl* NewTextBox(int id, long style = 0);
    /// Returns a grid of two columns, for labels and controls, that fills the dialog.
    wxFlexGridSizer* AddGrid(wxBoxSizer* sizer);

    /// Enables the controls that depend on others.
    virtual void UpdateControls() {}

private:
    struct Field {
        std::function<void(const String&)> set;
        std::function<String()> get;
    };

    const ActionSettings& m_Action;
    map<String, Field> m_Fields; // by key
};

}
