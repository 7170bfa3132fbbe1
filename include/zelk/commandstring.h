#pragma once

#include <zelk/string.h>

namespace zelk {

/// Splits a command into arguments the way Process::Start does. Whitespace separates arguments and
/// double quotes group them. A backslash is special only before a double quote, which it escapes.
[[nodiscard]] vector<String> SplitCommand(const String& command);

/// Returns the argument as SplitCommand expects it: in double quotes if it needs them, and with its
/// own double quotes escaped.
[[nodiscard]] String QuoteArgument(const String& argument);

/// Joins arguments into a command that SplitCommand splits again. Not safe to pass to a shell.
[[nodiscard]] String JoinCommand(const vector<String>& arguments);

}
