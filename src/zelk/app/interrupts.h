#pragma once

namespace zelk {

/// Handles SIGINT, SIGQUIT, SIGTERM and SIGHUP on a dedicated thread, which shuts the program down
/// cleanly. Call it before any other thread exists, or that thread would receive the signals.
void InstallInterruptHandler();

}
