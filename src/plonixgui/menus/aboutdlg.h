#pragma once

#include <wx/wxplonixdlg.h>

namespace plonix {

/// Describes this program and the master that it is connected to.
class AboutDlg : public wxPlonixDlg {
public:
    explicit AboutDlg(wxWindow* parent);

private:
    void AddMaster(wxSizer& sizer);
};

}
