#pragma once

namespace plonix {

/// The key has just done something, which its repetitions must not do again, nor anything else that
/// it does in dialogs. Does nothing if the key was released meanwhile.
void IgnoreWhileHeld(int key);
bool IsIgnoredWhileHeld(int key);

}
