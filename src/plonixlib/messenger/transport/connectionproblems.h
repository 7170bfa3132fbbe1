#pragma once

#include <zelk/string.h>

namespace plonix {
using namespace zelk;

/// Logs why this program cannot connect, and lets a console program print it.
void ReportConnectionProblem(const String& problem);

/// Ends the main loop with an exit code that means failure.
void ExitWithFailure();

}
