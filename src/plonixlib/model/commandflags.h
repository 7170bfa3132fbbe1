#pragma once

#include <utility>

#include <plonix/command.h>

namespace plonix {

/// The names of the command flags in product files, in the order in which they are written.
inline constexpr std::pair<Command::Flag, const char*> k_CommandFlagNames[] = {
    {Command::ForParent, "ForParent"},
    {Command::ForChild, "ForChild"},
    {Command::ForHistory, "ForHistory"},
    {Command::Separator, "Separator"},
};

}
