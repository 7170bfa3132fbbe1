#pragma once

#include <zelk/path.h>

namespace plonix {

using namespace zelk;

/// Returns the directories that can hold archives: that of the database, and those that the option
/// "ArchiveFolder" can stand for. If it begins with a value of the job, these could be anywhere, and
/// are left out.
set<Path> FindArchiveDirectories(const String& option, const Path& database);

}
