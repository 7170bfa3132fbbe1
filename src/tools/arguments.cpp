#include "tools/arguments.h"

#include <plonix/secrets.h>

namespace plonix {

vector<String> ArgumentsOf(const CommandLine& commandLine, const char* name)
{
    vector<String> words;
    for (int i = 0; i < commandLine.GetArgumentCount(name); ++i)
        words.push_back(commandLine.GetArgument(name, i));
    return words;
}

bool AsksForUsage(const CommandLine& commandLine)
{
    return commandLine.HasSwitch("h") || commandLine.HasSwitch("help")
        || commandLine.HasSwitch("-help");
}

CommandLine MaskWords(const CommandLine& commandLine, const set<size_t>& positions)
{
    vector<const char*> words;
    for (const String& word : commandLine.Argv())
        words.push_back(positions.contains(words.size()) ? k_SecretMask : word.c_str());
    return CommandLine(static_cast<int>(words.size()), words.data());
}

}
