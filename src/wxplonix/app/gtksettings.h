#pragma once

namespace plonix {

/// Call this before the toolkit is initialized.
void ChooseGTKBackend();
/// Call this before the first window is created.
void AdjustGTKSettings();
/// Replaces GTK's handler, which ends the program at once when its display disappears. Call this after
/// the toolkit is initialized. `handler` must end the program, and must not use the toolkit.
void SetLostDisplayHandler(void (*handler)());

}
