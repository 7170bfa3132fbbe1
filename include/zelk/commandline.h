#pragma once

#include <zelk/string.h>

namespace zelk {

/// A program's arguments, parsed into switches.
///
/// A switch starts with '-', has at least one more character, which is not a digit, and contains no
/// space. "-Name" is the switch "Name" and "--version" is the switch "-version". Names are
/// case-insensitive. Arguments belong to the preceding switch; those before the first switch belong
/// to the switch " ".
///
/// Not thread-safe, except that const methods may be called concurrently.
class CommandLine {
public:
    CommandLine() = default;
    CommandLine(int argc, const char* const* argv);
    /// Splits `text` at spaces. Double quotes group, and a backslash escapes the next character.
    explicit CommandLine(const String& text);

    /// The original arguments, starting with the program name.
    int Argc() const { return static_cast<int>(m_Arguments.size()); }
    const vector<String>& Argv() const { return m_Arguments; }

    /// Returns the switch's position, 0 if it is absent, or -1 if it came from AddSwitch.
    int HasSwitch(const char* name) const;
    int GetSwitchCount() const { return static_cast<int>(m_Switches.size()); }
    void GetSwitches(vector<String>& out) const;
    /// Takes the name without its '-'. Returns false if the switch already exists.
    bool AddSwitch(const char* name);
    bool RemoveSwitch(const char* name);
    void Clear();

    // A null name selects the original arguments: index -1 is the program, 0 its first argument.

    /// Returns -1 if the switch is absent.
    int GetArgumentCount(const char* name) const;
    String GetArgument(const char* name, int index, const String& def = String::Null) const;
    int GetArgument(const char* name, int index, int def) const;
    /// Returns the switch's arguments joined with spaces.
    String GetAllArguments(const char* name) const;

    /// Returns the current switches and their arguments, sorted by name, without the program.
    String GetCurrentCommandLine() const;
    /// Returns the original arguments, quoting those that contain spaces.
    String GetFullCommandLine() const;
    /// Like GetFullCommandLine, but with passwords masked. Use this one for logs.
    String GetPrintableCommandLine() const;

private:
    struct ArgInfo {
        int position;
        vector<String> arguments;
    };

    void ParseSwitches();
    const ArgInfo* Find(const char* name) const;

    vector<String> m_Arguments;
    map<String, ArgInfo, String::ciless> m_Switches;
};

}
