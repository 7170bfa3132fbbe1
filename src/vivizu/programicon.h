#pragma once

#include <wx/icon.h>

namespace plonix {

/// The icon of Vivizu's windows and of its entry in the system tray.
wxIcon GetProgramIcon();

}
