#pragma once

#include <span>

#include "menus/menurow.h"

namespace plonix {

/// The views, and the parts of the main window.
std::span<const MenuRow> GetViewMenu();
/// Brings the list of open windows up to date.
void UpdateOpenWindows(wxMenu& viewMenu);

}
