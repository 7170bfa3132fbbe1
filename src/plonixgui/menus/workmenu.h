#pragma once

#include <span>

#include "menus/menurow.h"

namespace plonix {

std::span<const MenuRow> GetWorkMenu();

}
