#pragma once

class wxTextCtrl;

namespace plonix {

/// Keeps the text away from the edge of the box, and lets the selection follow the color scheme. The
/// toolkit ignores the margins of a box without a border, and keeps the first selection color. What the
/// user pastes into a single line loses the line breaks at its end. Files are pasted and dropped there
/// as their paths.
void StyleNativeText(wxTextCtrl* box);

}
