#pragma once

#include <wx/wxplonixdlg.h>

#include "settings/optionform.h"

namespace plonix {

/// Edits what the master keeps for all clients besides its own settings.
class AdministrateOptionsDlg : public wxPlonixDlg {
public:
    struct Preset {
        wxString label;
        String value;
    };

    /// `presets` are the views that new clients can start with, and `current` is the value of one.
    AdministrateOptionsDlg(wxWindow* parent, const vector<Preset>& presets, const String& current);

    /// Stores and sends what has changed.
    void SendOptions();

private:
    bool Validate() override;

    OptionForm m_Form;
    wxpTextCtrl* m_Password;
    map<String, map<String, String>> m_Changes; // of the master's options, by section
};

}
