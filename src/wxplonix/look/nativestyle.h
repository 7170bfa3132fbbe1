#pragma once

namespace plonix {

/// Gives the parts that GTK draws, such as menus, scroll bars, tooltips and file dialogs, the colors
/// of the current scheme. Open windows follow at once. Does nothing before GTK has started.
void UpdateNativeStyle();

}
