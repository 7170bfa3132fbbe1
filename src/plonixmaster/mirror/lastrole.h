#pragma once

namespace plonix {

struct Farm;

// What this master was when it last ran, and its place in the order of takeovers. Both are kept in
// the options, so that after a power failure the last primary comes before its mirrors, and after a
// restart of the primary a running mirror comes before it.

/// Call it when the role or the set of mirrors has changed. Thread-safe.
void RememberRole(Farm& farm);
/// Call it before the first search.
void RecallRole(Farm& farm);

}
