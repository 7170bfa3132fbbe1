#pragma once

#include <zelk/commandline.h>

#include "store/database.h"

// The steps of the master's startup that need no application object.
namespace plonix {

/// Carries out "--help", "-RTime" or "-keygen". Returns false if the command line has neither.
bool RunToolSwitch(const CommandLine& commandLine);

/// Returns false, and prints the reason, if the farm has keys that this master cannot use. True if
/// there are none, because the first master creates them.
bool HasUsableKeys();

/// Returns the directory that the command line or the options name, or the default one.
Database ChooseDatabase(const CommandLine& commandLine);

}
