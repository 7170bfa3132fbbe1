#pragma once

#include <exception>

#include <zelk/string.h>

namespace zelk {

/// Logs an exception that aborted startup, prints the reason, and sets the exit code. `what` is
/// "application" or "executable".
void ReportStartFailure(const char* what, const std::exception& e);

/// Logs why the program ends, and prints it to standard error after the heading. Does neither if the
/// program has only lost the reader of its output.
void ReportReason(const std::exception& e, const String& heading = {});

}
