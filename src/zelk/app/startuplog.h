#pragma once

#include <zelk/commandline.h>
#include <zelk/exception.h>

namespace zelk {

/// Sends the global log to "Startup-<process ID>.log" in the temporary directory, where it stays
/// until the log directory is known. If that fails, the log keeps its lines in memory.
void OpenStartupLog();

/// Closes and deletes the startup log. Does nothing if the global log has moved to another file.
void DiscardStartupLog();

/// Returns the level that the switch asks for, or `otherwise` if it has no valid argument.
LogLevel RequestedLogLevel(const CommandLine& commandLine, const char* name, LogLevel otherwise);

}
