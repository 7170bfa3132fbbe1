#pragma once

#include <array>

#include <wx/wxplonixdlg.h>

namespace plonix {

class wxpCheckBox;
class wxpTextCtrl;

/// Edits how files are judged, and how often.
class ConfigDlg : public wxPlonixDlg {
public:
    explicit ConfigDlg(wxWindow* parent);

    /// Stores what the user has changed in the program's options file.
    void SetOptions() const;

private:
    struct Number {
        const char* key;
        wxpTextCtrl* control;
        wxString before;
    };

    std::array<Number, 4> m_Numbers;
    wxpCheckBox* m_ShowProgress;
    bool m_ShowedProgress;
};

}
