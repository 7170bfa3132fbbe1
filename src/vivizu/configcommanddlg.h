#pragma once

#include "actionsettingsdlg.h"

namespace plonix {

class ConfigCommandDlg : public ActionSettingsDlg {
public:
    explicit ConfigCommandDlg(wxWindow* parent);
};

}
