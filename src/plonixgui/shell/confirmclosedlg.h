#pragma once

#include <wx/wxplonixdlg.h>

namespace plonix {

class wxpCheckBox;

/// Asks whether to quit, and which programs of this machine keep running.
class ConfirmCloseDlg : public wxPlonixDlg {
public:
    /// Returns true if the user accepts, or does not want to be asked.
    [[nodiscard]] static bool Confirm(wxWindow* parent);

private:
    explicit ConfirmCloseDlg(wxWindow* parent);
    wxpCheckBox* AddComponent(wxSizer* sizer, const wxString& label, const wxString& explanation,
                              const char* option);
    void Store() const;

    wxpCheckBox* m_KeepEngine;
    wxpCheckBox* m_KeepMaster;
    wxpCheckBox* m_DoNotAsk;
};

}
