#pragma once

#include <zelk/commandline.h>

namespace zelk {

enum class ServiceState { StartPending, Running, StopPending };

/// Logs the state and, if systemd started this program, notifies it. Returns false if that fails.
bool ReportServiceState(ServiceState state);

/// Logs that the program is starting as the service `name`, and reports StartPending.
void ReportServiceStart(CommandLine commandLine, const String& name);

/// Installs, removes, starts or stops the service `name`, as the command line requests. Returns
/// false if it has no such switch. Throws an Exception on failure.
bool RunServiceCommand(CommandLine& commandLine, const String& name);

}
