#pragma once

#include <zelk/string.h>

class wxMenu;
class wxTopLevelWindow;

namespace plonix {
using namespace zelk;

/// Lists the window in the Window menu, under the heading `group`, until it closes. A visible window
/// that is too small to use is enlarged and placed over the main window.
void wxOpenUserWindow(wxTopLevelWindow* window, const String& group);

/// Fills the Window menu with the open windows and returns it. There is only one such menu; it
/// belongs to the menu bar that it is appended to.
wxMenu* wxGetOpenWindowMenu();

}
