#pragma once

#include <cstddef>

#include "lists/selection.h"

class wxString;
class wxWindow;

namespace plonix {

/// Asks a question that the user can answer for good. The answer is stored under `key`.
[[nodiscard]] bool Confirm(const wxString& question, const char* key);
/// The same for a request to the master. Returns false, and tells the user, if the connection has been
/// lost meanwhile: the request would wait, and surprise everybody when the master is back.
[[nodiscard]] bool ConfirmRequest(const wxString& question, const char* key);
/// The same for a request that changes selected jobs. Also names them, because some can be selected in
/// a view that is not shown. Returns false if there are none.
[[nodiscard]] bool ConfirmJobRequest(const wxString& question, const char* key,
                                     JobChoice choice = JobChoice::Changeable);
/// Returns false, and tells the user, if all selected jobs belong to others and the master forbids
/// changing them.
[[nodiscard]] bool MayChangeAnySelectedJob();

/// Returns false, and tells the user, if the master forbids this client the command. Menus leave it
/// out, but a window can have been open before. The parent defaults to the main window.
[[nodiscard]] bool ConfirmUnrestricted(const char* restriction, wxWindow* parent);

/// Returns false, and tells the user, if the client has no products because there is no connection.
/// Then jobs cannot be copied, and seem to have no values.
[[nodiscard]] bool ConfirmProducts(wxWindow* parent);

// These ask before a command opens more than 50 windows or programs.

[[nodiscard]] bool ConfirmManyWindows(size_t count);
/// For commands that may open something each time they run. The parent defaults to the main window.
[[nodiscard]] bool ConfirmManyRuns(size_t count, const wxString& command,
                                   wxWindow* parent = nullptr);

// What such a command would open

size_t CountSelectedJobs();
size_t CountSelectedEngines();

}
