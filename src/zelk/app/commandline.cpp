#include <zelk/commandline.h>

#include <algorithm>

#include <zelk/path.h>
#include <zelk/tokenizer.h>

namespace zelk {
namespace {

/// The pseudo-switch that owns the arguments before the first real switch.
constexpr const char* k_LeadingArguments = " ";

bool IsSwitch(const String& argument)
{
    return argument.Length() >= 2 && argument[0] == '-'
        && !(argument[1] >= '0' && argument[1] <= '9') && argument.Find(' ') < 0;
}

String JoinWords(const vector<String>& words)
{
    String line;
    for (const String& word : words) {
        if (&word != &words.front())
            line += ' ';
        line += word;
    }
    return line;
}

/// Quotes arguments that contain spaces, so that the result can be split again.
String JoinArguments(vector<String> arguments)
{
    for (String& argument : arguments) {
        if (argument.Find(' ') >= 0 && !argument.StartsWith("\""))
            argument = '"' + argument + '"';
    }
    return JoinWords(arguments);
}

}

CommandLine::CommandLine(int argc, const char* const* argv) : m_Arguments(argv, argv + argc)
{
    ParseSwitches();
}

CommandLine::CommandLine(const String& text)
{
    StringTokenizer words(text, ' ');
    while (words.HasMore())
        m_Arguments.push_back(Path(words.GetNext()).Dequote());
    ParseSwitches();
}

void CommandLine::ParseSwitches()
{
    auto current = m_Switches.end();
    for (int i = 1; i < Argc(); i++) {
        const String& argument = m_Arguments[i];
        const bool isSwitch = IsSwitch(argument);
        if (isSwitch || current == m_Switches.end()) {
            const String name = isSwitch ? argument.Mid(1) : k_LeadingArguments;
            current = m_Switches.try_emplace(name, ArgInfo{i, {}}).first;
        }
        if (!isSwitch)
            current->second.arguments.push_back(argument);
    }
}

const CommandLine::ArgInfo* CommandLine::Find(const char* name) const
{
    const auto found = name ? m_Switches.find(name) : m_Switches.end();
    return found == m_Switches.end() ? nullptr : &found->second;
}

int CommandLine::HasSwitch(const char* name) const
{
    const ArgInfo* info = Find(name);
    return info ? info->position : 0;
}

void CommandLine::GetSwitches(vector<String>& out) const
{
    for (const auto& [name, info] : m_Switches)
        out.push_back(name);
}

bool CommandLine::AddSwitch(const char* name)
{
    return m_Switches.try_emplace(name, ArgInfo{-1, {}}).second;
}

bool CommandLine::RemoveSwitch(const char* name)
{
    return m_Switches.erase(name) > 0;
}

void CommandLine::Clear()
{
    *this = CommandLine();
}

int CommandLine::GetArgumentCount(const char* name) const
{
    if (!name)
        return Argc() - 1;
    const ArgInfo* info = Find(name);
    return info ? static_cast<int>(info->arguments.size()) : -1;
}

String CommandLine::GetArgument(const char* name, int index, const String& def) const
{
    const ArgInfo* info = Find(name);
    if (name && !info)
        return def;

    const vector<String>& arguments = info ? info->arguments : m_Arguments;
    const size_t i = static_cast<size_t>(index) + (info ? 0 : 1); // the program is -1
    return i < arguments.size() ? arguments[i] : def;
}

int CommandLine::GetArgument(const char* name, int index, int def) const
{
    return GetArgument(name, index, String().AppendSigned(def)).Int();
}

String CommandLine::GetAllArguments(const char* name) const
{
    const ArgInfo* info = Find(name);
    return info ? JoinWords(info->arguments) : String();
}

String CommandLine::GetCurrentCommandLine() const
{
    String line;
    const auto add = [&](const String& word) {
        if (!line.Empty())
            line += ' ';
        line += word;
    };
    for (const auto& [name, info] : m_Switches) {
        if (name != k_LeadingArguments)
            add('-' + name);
        std::ranges::for_each(info.arguments, add);
    }
    return line;
}

String CommandLine::GetFullCommandLine() const
{
    return JoinArguments(m_Arguments);
}

String CommandLine::GetPrintableCommandLine() const
{
    vector<String> arguments = m_Arguments;
    bool secret = false;
    for (String& argument : arguments) {
        if (IsSwitch(argument))
            secret = argument %= "-Password";
        else if (secret)
            argument = "****";
        else
            secret = argument %= "Password"; // the name of a setting, followed by its value
    }
    return JoinArguments(arguments);
}

}
