#pragma once

#include "jobrequest.h"

namespace plonix {

/// Fills a new request from the command line. Returns false if that cannot be used, after printing
/// the reason unless the command is missing or unknown.
[[nodiscard]] bool DetermineCommand(const CommandLine& commandLine, JobRequest& request);

String JobUsage();

}
