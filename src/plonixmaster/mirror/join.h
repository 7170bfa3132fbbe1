#pragma once

namespace plonix {

struct Farm;

/// Call this when mirror mode ends, before the data is cleared. If a full update is incomplete,
/// restores the files that it had set aside.
void AbandonFullUpdate(Farm& farm);

}
