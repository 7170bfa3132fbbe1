#pragma once

#include "jobrequest.h"

namespace plonix {

/// Fills a new request from the command line. Returns false if the usage should be shown.
[[nodiscard]] bool DetermineCommand(const CommandLine& commandLine, JobRequest& request);

String JobUsage();

}
