#pragma once

namespace plonix {

struct Farm;

/// Connects a new farm to the messages and events that change it. Call it once, before the first
/// message arrives.
void InstallHandlers(Farm& farm);

}
