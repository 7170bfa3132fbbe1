#pragma once

#include <memory>

#include <zelk/path.h>
#include <zelk/uid.h>

#include "output/outputreader.h"

namespace plonix {

class Job;

/// A local file, also while it grows.
std::unique_ptr<TextSource> ReadFile(const Path& file);

/// The output of a running unit of work, from the engine that runs it. `command` is the command of
/// its product that connects to the output.
std::unique_ptr<TextSource> ReadWorkOutput(std::shared_ptr<Job> work, const String& command);

/// A file that another program shares. The null ID stands for the master. With `follow`, the file may
/// still grow.
std::unique_ptr<TextSource> ReadSharedFile(const UID& owner, const UID& share, bool follow);

}
