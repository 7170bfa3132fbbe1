#pragma once

namespace zelk {

/// From now on Ctrl+C, hang-up and termination arrive on a thread of their own, which stops the
/// program in order. Threads that run already must not be there: they would take the signals.
void InstallInterruptHandler();

}
