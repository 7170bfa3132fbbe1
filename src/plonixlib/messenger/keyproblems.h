#pragma once

#include <zelk/string.h>

namespace plonix {
using namespace zelk;

/// Logs why this program cannot connect, and lets a console program print it.
void ReportKeyProblem(const String& problem);

/// Reports the problem and makes the program exit with a failure.
void ExitWithKeyProblem(const String& problem);

}
