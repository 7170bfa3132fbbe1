#pragma once

#include <span>

#include <wx/gdicmn.h>

#include <zelk/types.h>

namespace plonix {
using namespace zelk;

/// Returns the part of each display that is not covered by panels.
vector<wxRect> WorkAreas();

/// Returns true if the user can see a window at this place, and can reach its title bar to move it.
bool IsReachable(const wxRect& window, std::span<const wxRect> workAreas);

}
