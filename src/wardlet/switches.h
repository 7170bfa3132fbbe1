#pragma once

#include <span>

#include "wardletrequests.h"

/// The handlers of Wardlet's switches. They need the master's products, and send nothing.
namespace plonix {

/// The words that follow a switch. The words that its handler does not take are read as switches.
class SwitchArguments {
public:
    /// `words` starts behind the switch, and is advanced by Take.
    SwitchArguments(const char* name, std::span<const String>& words) : m_Name(name), m_Words(words)
    {
    }

    size_t Remaining() const { return m_Words.size(); }
    /// Reports an error and returns false if fewer than `count` words remain.
    [[nodiscard]] bool Expect(size_t count) const;
    const String& Peek() const { return m_Words.front(); }
    String Take();

private:
    const char* m_Name;
    std::span<const String>& m_Words;
};

/// Returns false, after reporting why, if the switch cannot be used.
using SwitchHandler = bool(SwitchArguments& arguments, WardletRequests& requests);

/// Logs the error, prints it on standard error and returns false.
bool RefuseSwitch(const String& error);

// settingswitches.cpp
SwitchHandler AddOption, AddTypeOption, AddLimit, AddRestriction, RemoveRestriction, SetUserLimit,
    RemoveUserLimit, GetUserLimits, AddPathTranslation, RemovePathTranslation;

// copyfile.cpp
SwitchHandler AddFile;

// productswitches.cpp. These return true even if they fail, and set `failed` instead.
SwitchHandler PrepareExport, PrepareImport, PrepareRemove;

}
