#include <zelk/commandstring.h>

#include <cstring>

namespace zelk {

vector<String> SplitCommand(const String& command)
{
    vector<String> arguments;
    bool inArgument = false;
    bool quoted = false;
    for (const char* c = command.c_str(); *c; ++c) {
        if (!quoted && std::strchr(" \t\r\n", *c)) {
            inArgument = false;
            continue;
        }
        if (!inArgument) {
            arguments.emplace_back();
            inArgument = true;
        }
        if (*c == '"')
            quoted = !quoted;
        else if (*c == '\\' && c[1] == '"')
            arguments.back() += *++c;
        else
            arguments.back() += *c;
    }
    return arguments;
}

String JoinCommand(const vector<String>& arguments)
{
    String command;
    for (String argument : arguments) {
        argument.Replace("\"", "\\\"");
        if (!command.Empty())
            command += ' ';
        command += argument.Contains(" ") ? '"' + argument + '"' : argument;
    }
    return command;
}

}
