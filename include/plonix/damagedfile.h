#pragma once

#include <zelk/path.h>

namespace plonix {
using namespace zelk;

/// Copies a damaged database file into the subdirectory "invalid", so that the next save does not
/// destroy it. Numbers the copy if an earlier one exists. A failure is only logged.
void PreserveDamagedFile(const Path& file, const String& description);

}
