#pragma once

namespace plonix {

/// Returns true while a menu, a context menu or the list of a native choice is open.
bool IsAnyMenuOpen();
/// Closes the open menu as if the user had pressed Escape. Returns false if there is none.
bool CloseOpenMenu();

}
