#pragma once

#include <zelk/commandline.h>
#include <zelk/uid.h>

namespace plonix {

using namespace zelk;

/// Returns the words that follow the switch; none if it is absent.
vector<String> ArgumentsOf(const CommandLine& commandLine, const char* name);

/// True if the switch is given without a word behind it, even if it is given again with one.
bool LacksArgument(const CommandLine& commandLine, const char* name);

/// Returns the words before the first switch.
inline vector<String> PlainWords(const CommandLine& commandLine)
{
    return ArgumentsOf(commandLine, " ");
}

/// Returns the IDs that the word begins with, because scripts pass several in one: "ID,ID". What
/// follows them is ignored. A tab ends them, because the next column of a listing can hold the ID of
/// another job.
vector<UID> LeadingIDs(String word);

/// True if the user asks for the usage text.
bool AsksForUsage(const CommandLine& commandLine);

/// Returns an error of one line if a switch is unknown, or if a common one is followed by too many
/// words; otherwise an empty string. Besides `usage`, the switches of all programs are known.
String CheckSwitches(const CommandLine& commandLine, const String& usage);

/// Returns a copy in which the words at these positions of Argv are masked, for the log.
CommandLine MaskWords(const CommandLine& commandLine, const set<size_t>& positions);

}
