#pragma once

class wxMenu;
class wxPoint;

namespace plonix {

class ListCtrlBase;

/// Shows the menu of the selected records at a position in the list's body.
void ShowListMenu(ListCtrlBase& list, const wxPoint& position);
/// Shows the menu of a column's head. Ignores a column of -1.
void ShowColumnMenu(ListCtrlBase& list, int column);

}
