#pragma once

#include <zelk/string.h>

namespace plonix {
using namespace zelk;

class Job;

struct ExpandedCommand {
    vector<String> arguments;
    bool holdsSecret; ///< If so, the arguments must not be logged.
};

/// Expands the references of a command and splits it into arguments, like Process::Start.
///
/// What stands between double quotes in the template stays one argument, or a part of one, whatever
/// the job's values contain. Otherwise anybody who can name a job could add arguments.
ExpandedCommand ExpandCommand(const String& command, Job& job);

}
