#pragma once

#include <zelk/commandline.h>

namespace zelk {

enum class ServiceState { StartPending, Running, StopPending };

/// Tells the log, and the service manager when that started this program. False when the manager
/// didn't get it.
bool ReportServiceState(ServiceState state);

/// The first report of a program that runs as the service `name`.
void ReportServiceStart(CommandLine commandLine, const String& name);

/// Installs, removes, starts or stops this program as the service `name`, whichever switch asks for
/// it. False when none does. Throws an Exception.
bool RunServiceCommand(CommandLine& commandLine, const String& name);

}
