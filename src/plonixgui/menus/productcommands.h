#pragma once

class wxMenu;

namespace plonix {

// These append the commands that the products of the selected jobs, or units of work, offer. Their
// IDs come from GetCommandId and never overlap with those of the menu tables.

void AppendJobCommands(wxMenu& menu);
void AppendWorkCommands(wxMenu& menu);

/// Runs a command that was appended before on every selected job or unit. Returns false if the ID is
/// unknown.
bool RunProductCommand(int id);

}
