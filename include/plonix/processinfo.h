#pragma once

#include <zelk/platform.h>
#include <zelk/process.h>

namespace plonix {

using namespace zelk;

/// The program that a unit of work runs, with the environment variables that were set for it.
/// Destroying the object restores the variables and leaves the program running.
struct ProcessInfo {
    Process process{Process::k_AllPipes};
    Platform::TempEnvMap environment;
};

}
