#pragma once

#include <zelk/path.h>

namespace plonix {

/// Returns the directory of the database unless the options name another. Renames a directory that
/// still has the old default name, and returns that name if it cannot.
zelk::Path DefaultDataFolder();

}
