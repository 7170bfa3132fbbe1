#pragma once

#include <exception>

#include <zelk/string.h>

namespace zelk {

/// For an exception that ended the start of the "application" or the "executable": logs it and
/// gives the program its exit code. Returns what to tell the user.
String ReportStartFailure(const char* what, const std::exception& e);

}
