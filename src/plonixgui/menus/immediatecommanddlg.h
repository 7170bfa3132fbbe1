#pragma once

#include <functional>

#include <wx/wxplonixdlg.h>

namespace plonix {

class wxpComboBox;

/// Runs commands that the user types, and remembers them. Stays open after each.
class ImmediateCommandDlg : public wxPlonixDlg {
public:
    /// Where the commands run.
    struct Target {
        wxString title;
        String name; ///< Of the options section that remembers the commands.
        wxString prompt;
        /// Messages to the user belong to `dialog`, so that it keeps the keyboard focus.
        std::function<void(const String& command, wxWindow* dialog)> run;
        bool needsMaster = true;
    };

    /// Runs commands on this machine, once for each selected job and with its values.
    static void OpenForJobs();
    static void OpenForEngines();
    static void OpenForMaster();

private:
    explicit ImmediateCommandDlg(Target target);

    void Execute();

    const Target m_Target;
    wxpComboBox* m_Command;
};

}
