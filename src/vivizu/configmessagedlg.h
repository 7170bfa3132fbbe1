#pragma once

#include "actionsettingsdlg.h"

namespace plonix {

class ConfigMessageDlg : public ActionSettingsDlg {
public:
    explicit ConfigMessageDlg(wxWindow* parent);

private:
    void UpdateControls() override;

    wxpCheckBox* m_Closes;
    wxpTextCtrl* m_Timeout;
};

}
