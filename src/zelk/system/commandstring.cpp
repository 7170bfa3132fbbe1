#include <zelk/commandstring.h>

#include <cstring>

namespace zelk {
namespace {

constexpr const char* k_Whitespace = " \t\r\n";

}

vector<String> SplitCommand(const String& command)
{
    vector<String> arguments;
    bool inArgument = false;
    bool quoted = false;
    for (const char* c = command.c_str(); *c; ++c) {
        if (!quoted && std::strchr(k_Whitespace, *c)) {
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

String QuoteArgument(const String& argument)
{
    const String text = String(argument).Replace("\"", "\\\"");
    if (!text.Empty() && !text.ContainsOneOf(k_Whitespace))
        return text;

    // A backslash before the closing quote would escape it.
    const int end = static_cast<int>(std::string_view(text).find_last_not_of('\\') + 1);
    return '"' + text.Left(end) + '"' + text.Mid(end);
}

String JoinCommand(const vector<String>& arguments)
{
    String command;
    for (const String& argument : arguments) {
        if (!command.Empty())
            command += ' ';
        command += QuoteArgument(argument);
    }
    return command;
}

}
