#pragma once

#include <span>

#include <wx/gdicmn.h>

#include <zelk/types.h>

class wxWindow;

namespace plonix {
using namespace zelk;

/// Returns the part of each display that is not covered by panels.
vector<wxRect> WorkAreas();

/// Returns a usual height if the toolkit does not know that of this window.
int CaptionHeight(wxWindow* window);

/// Returns true if the user can see a window at this place, and can reach its title bar to move it.
bool IsReachable(const wxRect& window, std::span<const wxRect> workAreas);

/// Moves the window onto the displays that show a part of it, and shrinks it only if it is larger than these
/// together. Returns an empty rectangle if none shows it.
wxRect FitToDisplays(wxRect window, std::span<const wxRect> workAreas);

/// Returns a place with at least this width, if the display that shows most of the window has that.
wxRect Widen(wxRect window, int width, std::span<const wxRect> workAreas);

}
