#pragma once

#include "menus/menurow.h"

class wxMenuBar;

namespace plonix {

/// A menu of the main window's menu bar.
struct BarMenu {
    const char* title; ///< Such as "&Job". Translated when it is shown.
    std::span<const MenuRow> rows;
    bool whileConnected = false; ///< The bar has the menu only during a connection.
    /// Called each time the menu opens. Can append rows, such as the commands of selected products.
    void (*onOpen)(wxMenu& menu) = nullptr;
};

/// All menus of the bar, from left to right. A new menu is added to this table.
std::span<const BarMenu> GetBarMenus();

bool IsOffered(const MenuRow& row, const MenuState& state);
/// Returns whether a menu of the bar offers the command, or would if it were not hidden.
bool IsOffered(int id, const MenuState& state);
/// Appends the rows that are offered.
void AppendRows(wxMenu& menu, std::span<const MenuRow> rows, const MenuState& state);

/// Replaces the menus of the bar, and leaves out empty ones. Call it only while no menu is open.
void BuildMenuBar(wxMenuBar& bar, const MenuState& state);

/// Returns the row with a handler for this ID, or the submenu with this ID, or null.
const MenuRow* FindCommand(int id);
/// Runs a command of a menu, of the toolbar or of a product, and tells the user if it fails. Returns
/// false if the ID is unknown.
bool RunCommand(int id);

}
