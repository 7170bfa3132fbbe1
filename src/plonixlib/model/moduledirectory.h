#pragma once

#include <zelk/path.h>

namespace plonix {

using namespace zelk;

/// Returns the files in the program's "Modules" directory that have the extension, in name order.
/// `extension` includes the dot and is in lower case.
vector<Path> ListModuleFiles(const String& extension);

}
