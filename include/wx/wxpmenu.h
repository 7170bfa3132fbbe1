#pragma once

#include <wx/frame.h>
#include <wx/menu.h>

namespace plonix {

/// Opens the menu of the frame's menu bar whose underlined letter this is. Returns false if there is
/// none.
bool OpenMenuByLetter(wxFrame& frame, int letter);

/// A menu whose items can change each time it opens.
class wxpMenu : public wxMenu {
public:
    wxpMenu();

    /// Called before the menu is measured. Items that are added in wxEVT_MENU_OPEN are cut off.
    virtual void OnOpening() = 0;
};

}
