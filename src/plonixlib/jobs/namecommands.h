#pragma once

#include <span>

#include <zelk/path.h>

namespace plonix {
using namespace zelk;

class Job;
class Parameter;

/// The inputs of one name command, such as "Left:3" in "$(Name.Left:3)".
struct NameCommandCall {
    const Path& value;
    const String& argument;
    bool hasArgument; ///< True if there is a ':', even with nothing after it.
    const Job* job; ///< Null for machine values and maps.
    const Parameter* parameter; ///< Null if no product describes the value.

    String ArgumentOr(const char* fallback) const { return hasArgument ? argument : fallback; }
};

/// Returns the new value. Runs inside an Expansion, which it asks before it builds a string much
/// longer than its inputs.
using ParameterCommandHandler = String (*)(const NameCommandCall& call);

struct NameCommand {
    const char* name;
    ParameterCommandHandler handler;
};

/// The commands for paths, strings, files, times and parameter descriptions.
std::span<const NameCommand> StringNameCommands();
/// The commands for arithmetic, number formats, comparisons and conditions.
std::span<const NameCommand> ArithmeticNameCommands();

/// The result of a command that tests something.
inline String TestResult(bool passed)
{
    return passed ? "1" : "0";
}

}
