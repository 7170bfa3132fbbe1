#pragma once

#include <exception>

#include <zelk/string.h>

namespace zelk {

/// Logs an exception that aborted startup and sets the exit code. `what` is "application" or
/// "executable". Returns the message for the user, which is empty if nobody reads the output any more.
String ReportStartFailure(const char* what, const std::exception& e);

}
