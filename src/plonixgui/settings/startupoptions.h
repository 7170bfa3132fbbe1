#pragma once

#include <wx/wxplonixdlg.h>

#include "settings/optionform.h"

namespace plonix {

/// Appends a choice of whether a program starts with the client. With `useDefault`, the first entry
/// leaves that to the system, and the values are those of the client's options, from -1 on.
void AddStartupChoice(OptionForm& form, const wxString& label, int value, bool useDefault,
                      std::function<void(int value)> store);

/// Edits the programs that the master wants all clients to start.
class StartupOptions : public wxPlonixDlg {
public:
    explicit StartupOptions(wxWindow* parent);

    /// Sends the changed wishes to the master.
    void SendChanges();

private:
    bool Validate() override { return ConfirmConnected(this); }

    OptionForm m_Form;
    map<int, int> m_Changes; // the wishes that the user has changed, by component
};

}
