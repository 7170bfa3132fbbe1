#pragma once

#include <zelk/string.h>

namespace zelk {

/// Splits a command into arguments the way Process::Start does. Whitespace separates arguments and
/// double quotes group them. A backslash is special only before a double quote, which it escapes.
[[nodiscard]] vector<String> SplitCommand(const String& command);

/// Joins arguments into one string for display. The result is not safe to pass to a shell.
[[nodiscard]] String JoinCommand(const vector<String>& arguments);

}
