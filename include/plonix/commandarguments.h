#pragma once

#include <functional>

#include <zelk/string.h>

namespace plonix {
using namespace zelk;

/// Replaces the references of a command with `expand`, and splits it into arguments, like
/// Process::Start.
///
/// What stands between double quotes in the command stays one argument, or a part of one, whatever
/// the values contain. Otherwise anybody who can name a job could add arguments.
vector<String> ExpandArguments(const String& command,
                               const std::function<String(const String&)>& expand);

}
