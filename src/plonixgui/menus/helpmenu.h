#pragma once

#include "menus/menurow.h"

namespace plonix {

std::span<const MenuRow> GetHelpMenu();

}
