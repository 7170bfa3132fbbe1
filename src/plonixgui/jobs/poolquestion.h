#pragma once

#include <memory>
#include <optional>

#include <zelk/uid.h>

class wxString;
class wxWindow;

namespace plonix {
using namespace zelk;

class Job;

/// False if no engine would take a new job, because its pool is neither a pool nor an engine of the
/// farm. True as long as the client does not know the farm. `included` is the value of
/// "IncludeEngines".
[[nodiscard]] bool HasUsablePool(const UID& pool, const String& included);

/// Says why nothing would work on `jobs`, and lets the user choose a pool. Returns the full ID if the
/// user submits them as they are, and nothing if the user cancels.
[[nodiscard]] std::optional<UID> AskForPool(wxWindow* parent, const wxString& jobs);

/// Asks once for all new jobs without a usable pool, and puts them into the chosen one. Returns false
/// if the user cancels. The parent defaults to the main window.
[[nodiscard]] bool ConfirmPools(const list<std::shared_ptr<Job>>& jobs, wxWindow* parent = nullptr);

}
