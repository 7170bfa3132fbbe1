#pragma once

#include "actionsettingsdlg.h"

namespace plonix {

class ConfigSaveDlg : public ActionSettingsDlg {
public:
    explicit ConfigSaveDlg(wxWindow* parent);

private:
    void UpdateControls() override;

    wxpRadioButton* m_Custom;
    wxpTextCtrl* m_Format;
};

}
