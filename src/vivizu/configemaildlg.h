#pragma once

#include "actionsettingsdlg.h"

namespace plonix {

class ConfigEmailDlg : public ActionSettingsDlg {
public:
    explicit ConfigEmailDlg(wxWindow* parent);
};

}
