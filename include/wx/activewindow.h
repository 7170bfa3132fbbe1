#pragma once

class wxWindow;

namespace plonix {

/// Returns true if the window's frame or dialog is active and no menu is open.
bool ParentIsActive(wxWindow* window);

}
