#pragma once

class wxMenu;

namespace plonix {

class ListCtrlBase;

/// Shows the menu of the selected records at the mouse position.
void ShowListMenu(ListCtrlBase& list);
/// Shows the menu of a column's head. Ignores a column of -1.
void ShowColumnMenu(ListCtrlBase& list, int column);

}
