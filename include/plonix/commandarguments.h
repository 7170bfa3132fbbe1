#pragma once

#include <functional>

#include <zelk/path.h>

namespace plonix {
using namespace zelk;

/// Returns true if one pair of double quotes encloses the whole value.
bool IsEnclosed(const Path& value);

/// Quotes a value for a command, so that it stays one argument and the program receives it
/// unchanged. Values that the user has quoted or escaped keep their meaning.
String EnquoteArgument(const Path& value);

/// Replaces the references of a command with `expand`, and splits it into arguments, like
/// Process::Start.
///
/// What stands between double quotes in the command stays one argument, or a part of one, whatever
/// the values contain. Otherwise anybody who can name a job could add arguments.
vector<String> ExpandArguments(const String& command,
                               const std::function<String(const String&)>& expand);

/// Replaces the references of a command with `expand`. A value between double quotes of the command
/// stays within one argument. Elsewhere, a value's own quotes group arguments.
///
/// Throws if a quote is not closed, in the command or in such a value: it would take in the arguments
/// that follow.
String ExpandCommand(const String& command, const std::function<String(const String&)>& expand);

}
