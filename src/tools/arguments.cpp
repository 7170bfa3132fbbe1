#include "tools/arguments.h"

namespace plonix {

vector<String> ArgumentsOf(const CommandLine& commandLine, const char* name)
{
    vector<String> words;
    for (int i = 0; i < commandLine.GetArgumentCount(name); ++i)
        words.push_back(commandLine.GetArgument(name, i));
    return words;
}

}
