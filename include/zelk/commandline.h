#pragma once

#include <zelk/string.h>

namespace zelk {

/// A program's arguments, and the switches among them.
///
/// "-Name" is a switch: two characters at least, the second no digit, no blank in it. "--version"
/// names the switch "-version". Case doesn't matter. The arguments behind a switch belong to it,
/// those before the first one to the switch " ".
class CommandLine {
public:
    CommandLine() = default;
    CommandLine(int argc, const char* const* argv);
    /// Splits a text at blanks; double quotes group, a backslash takes the next character as it is.
    explicit CommandLine(const String& text);

    /// The arguments as given, the program first.
    int Argc() const { return static_cast<int>(m_Arguments.size()); }
    const vector<String>& Argv() const { return m_Arguments; }

    /// Where the switch stands: never 0 when it is there (-1 when it was added later).
    int HasSwitch(const char* name) const;
    int GetSwitchCount() const { return static_cast<int>(m_Switches.size()); }
    void GetSwitches(vector<String>& out) const;
    /// The name without its '-'. False when there is such a switch.
    bool AddSwitch(const char* name);
    bool RemoveSwitch(const char* name);
    void Clear();

    // A null name means the arguments as given: index -1 is the program, 0 the first after it.

    /// -1 when there is no such switch.
    int GetArgumentCount(const char* name) const;
    String GetArgument(const char* name, int index, const String& def = String::Null) const;
    int GetArgument(const char* name, int index, int def) const;
    /// Joined with blanks.
    String GetAllArguments(const char* name) const;

    /// What the switches say now, in the order of their names; without the program.
    String GetCurrentCommandLine() const;
    /// The arguments as given, in quotes where they hold blanks.
    String GetFullCommandLine() const;
    /// GetFullCommandLine for logs: without what must not be read there.
    String GetPrintableCommandLine() const;

private:
    struct ArgInfo {
        int position;
        vector<String> arguments;
    };

    void FileArguments();
    const ArgInfo* Find(const char* name) const;

    vector<String> m_Arguments;
    map<String, ArgInfo, String::ciless> m_Switches;
};

}
