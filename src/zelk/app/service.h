#pragma once

#include <zelk/commandline.h>

namespace zelk {

enum class ServiceState { StartPending, Running, StopPending };

/// Tells the log, and the service manager when that started this program.
void ReportServiceState(ServiceState state);

/// Installs, removes, starts or stops this program as the service `name`, whichever switch asks for
/// it. False when none does. Throws an Exception.
bool RunServiceCommand(CommandLine& commandLine, const String& name);

}
