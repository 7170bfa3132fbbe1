#pragma once

#include <zelk/string.h>

class wxMenu;

namespace plonix {
using namespace zelk;

// These append the commands that the products of the selected jobs, or units of work, offer. Their
// IDs come from GetCommandId and never overlap with those of the menu tables.

void AppendJobCommands(wxMenu& menu);
void AppendWorkCommands(wxMenu& menu);

/// Runs a command that was appended before on every selected job or unit. Returns false if the ID is
/// unknown.
bool RunProductCommand(int id);

/// Opens a window for each selected unit. `command` connects to its output.
void ShowWorkOutput(const String& command);

}
