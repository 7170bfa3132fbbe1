#pragma once

namespace zelk {

/// Sends the global log to "Startup-<process ID>.log" in the temporary directory, where it stays
/// until the log directory is known. If that fails, the log keeps its lines in memory.
void OpenStartupLog();

/// Closes and deletes the startup log. Does nothing if the global log has moved to another file.
void DiscardStartupLog();

}
