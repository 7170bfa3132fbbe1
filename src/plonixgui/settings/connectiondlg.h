#pragma once

#include <wx/wxplonixdlg.h>

#include "settings/optionform.h"

class wxChoicebook;

namespace plonix {

/// Sets where the programs look for the master, and on which network they listen. The settings apply
/// when a program starts.
class ConnectionDlg : public wxPlonixDlg {
public:
    /// `machinePages` offers the settings of all programs of this machine.
    ConnectionDlg(wxWindow* parent, bool machinePages);

    bool Validate() override;
    /// Stores the changes. Returns false, after telling the user, if a file cannot be written.
    bool TransferDataFromWindow() override;

private:
    struct Connection {
        String hosts;
        String port;
        String interface;

        bool operator==(const Connection&) const = default;
    };

    static Connection ReadMachineFile();
    bool SaveMachineFile();
    void AddPort(OptionForm& form, const String& port, std::function<void(const String&)> store);
    /// `source` says where the settings are stored. Every other part of it is bold.
    void AddPage(const wxString& title, const vector<wxString>& source,
                 const vector<wxString>& text);

    wxChoicebook* m_Book;
    vector<OptionForm> m_Forms;
    Connection m_Before;
    Connection m_Machine; // of all programs of this machine
};

}
