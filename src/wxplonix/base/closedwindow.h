#pragma once

class wxWindow;

namespace plonix {

/// Returns true for null and for a window that has closed. Such a window exists until the next idle
/// event.
bool IsClosed(wxWindow* window);

}
