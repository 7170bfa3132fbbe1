#pragma once

#include <zelk/string.h>

namespace plonix {
using namespace zelk;

class Job;

struct ExpandedCommand {
    vector<String> arguments;
    bool holdsSecret; ///< If so, the arguments must not be logged.
};

/// Expands the references of a command in the environment of the job, with ExpandArguments.
ExpandedCommand ExpandCommand(const String& command, Job& job);

}
