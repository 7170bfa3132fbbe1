#pragma once

#include <plonix/eventprocess.h>

namespace plonix {
using namespace zelk;

/// Expands the references of a command in the environment of the job, with ExpandArguments.
EventProcess::Command ExpandCommand(const String& command, Job& job);

}
