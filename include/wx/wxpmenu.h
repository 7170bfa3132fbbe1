#pragma once

#include <wx/menu.h>

namespace plonix {

/// A menu whose items can change each time it opens.
class wxpMenu : public wxMenu {
public:
    wxpMenu();

    /// Called before the menu is measured. Items that are added in wxEVT_MENU_OPEN are cut off.
    virtual void OnOpening() = 0;
};

}
