#pragma once

#include <wx/taskbar.h>

namespace plonix {

class Vivizu;

/// The icon in the system tray, with the menu of the whole program.
class TaskBarIcon : public wxTaskBarIcon {
public:
    explicit TaskBarIcon(Vivizu& program);

private:
    wxMenu* CreatePopupMenu() override;

    void OnMenuGui(wxCommandEvent& event);

    Vivizu& m_Program;
};

}
