#pragma once

namespace plonix {

/// Call this before the toolkit is initialized.
void ChooseGTKBackend();
/// Call this before the first window is created.
void AdjustGTKSettings();

}
