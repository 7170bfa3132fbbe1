#pragma once

#include <optional>

#include <plonix/engine.h>
#include <zelk/commandline.h>
#include <zelk/inifile.h>

#include "tools/toolapp.h"

namespace plonix {

struct EngineCommand;

/// The engines that a command line names. Empty targets match every engine.
struct EngineTargets {
    set<UID> ids;
    set<String, String::ciless> names;
    vector<String> patterns; ///< Each is tried on the whole name, ID and note.

    bool Empty() const { return ids.empty() && names.empty() && patterns.empty(); }
    bool Match(const Engine& engine) const;
};

/// One parsed command line, in the console program or in the service.
struct EngineRequest {
    bool inService = false; ///< Set before parsing.
    CommandLine commandLine;
    const EngineCommand* command = nullptr;
    EngineTargets targets;

    String parameter;
    size_t firstTarget = 1; ///< The index of the first word after the command and its parameters.
    bool parameterIsFile = false;
    bool needsWork = false; ///< The command must know the running units.

    UID product; ///< Set by ResolveProduct.
    String optionName; // ProductOption
    String optionValue;
    IniFile settingsFile; // CopyFile
    PlonixObject values{/*generateID=*/false}; // Set
    ProductOptions productOptions;
    bool setsDefaults = false;
    bool copiesEngine = false; ///< The values are another engine's record, which has no secrets.
};

/// Why a request is not carried out. It has been logged.
struct Refusal {
    String output; ///< Whole lines, or nothing.
    ExitCode exitCode = k_ExitUsage;
    bool showsUsage = exitCode == k_ExitUsage; ///< Whether the usage text follows the output.
};

/// Logs the error, and returns a refusal that prints it.
Refusal Refuse(const String& error, ExitCode exitCode = k_ExitUsage);

/// Fills `request`. Needs no master, so a product is not looked up yet.
[[nodiscard]] std::optional<Refusal> DetermineCommand(const CommandLine& commandLine,
                                                      EngineRequest& request);

/// Returns a copy to log. It shows no value of "ProductOption" or "Set", because only the master's
/// products say which of them are passwords.
CommandLine WithoutOptionValues(const CommandLine& commandLine);

/// Looks up the product, if the command names one. Call it once the products have arrived.
[[nodiscard]] std::optional<Refusal> ResolveProduct(EngineRequest& request);

/// Replaces the names in the settings "Pools" and "DisableProducts" with IDs. Call it once the
/// products have arrived.
[[nodiscard]] std::optional<Refusal> ResolveLists(EngineRequest& request,
                                                  const map<UID, String>& pools);

}
