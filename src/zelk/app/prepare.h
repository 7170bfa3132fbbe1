#pragma once

namespace zelk {

/// What the application object does to its process before anything else: faults become exceptions,
/// interrupts arrive on a thread of their own, writing to a closed pipe fails instead of ending the
/// program, and as many files may be open as the system allows. Once in a process.
void PrepareProcess();

}
