#pragma once

#include <zelk/path.h>
#include <zelk/uid.h>

namespace plonix {

using namespace zelk;

/// Installs the help strings and products of the master's product database.
///
/// If the file is missing, empty or damaged, installs the default products as well and returns
/// true. A damaged file is first copied into the subdirectory "invalid" beside it.
bool SLoadProducts(const Path& file);

/// Logs the warning "`text`: `type`" about a product that is not installed, once for each type and
/// log file. Thread-safe.
void SLogMissingTypeID(const String& text, const UID& type);

}
