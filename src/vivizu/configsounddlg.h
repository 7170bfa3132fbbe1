#pragma once

#include "actionsettingsdlg.h"

namespace plonix {

class ConfigSoundDlg : public ActionSettingsDlg {
public:
    explicit ConfigSoundDlg(wxWindow* parent);

    void SetSettings(const Settings& settings) override;

private:
    void UpdateControls() override;
    void OnBrowse();
    void OnPlay();

    wxpCheckBox* m_Default;
    wxpTextCtrl* m_File;
};

}
