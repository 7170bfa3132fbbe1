#pragma once

#include <variant>

#include "enginetable.h"
#include "request.h"

namespace plonix {

/// What carrying out a command amounts to.
struct Effects {
    vector<std::shared_ptr<Message>> messages; ///< For the master, in order.
    String output; ///< Whole lines.
};

/// The rest of a command that waits for more than the list of engines. It ends the run with
/// ToolApp::Finish. Main thread only.
class FollowUp {
public:
    virtual ~FollowUp() = default;

    /// Asks for what is still missing. Called at the start and after each reconnection.
    virtual void Ask() = 0;
    /// The master has sent a further list of engines.
    virtual void OnEngines(const EngineTable&) {}
    /// Called in each iteration of the main loop.
    virtual void Poll() {}
};

/// One row of the table that drives parsing, dispatch and the usage text.
struct EngineCommand {
    enum Flag : unsigned {
        k_Forwarded = 1, ///< A running service carries it out.
        k_AllByDefault = 2, ///< No targets means every engine, and no match is not an error.
        k_OneTarget = 4,
        k_NeedsWork = 8,
        k_NeedsFailures = 16,
        k_SwitchesProduct = 32,
        k_SetsProductOption = 64,
        k_NeedsPools = 128
    };

    using Action = void (*)(const EngineRequest&, const SelectedEngines&, Effects&);
    using Starter = std::unique_ptr<FollowUp> (*)(ToolApp&, const EngineRequest&,
                                                  const SelectedEngines&);

    const char* word;
    std::optional<Refusal> (*readParameter)(EngineRequest&);
    std::variant<Action, Starter> handler;
    unsigned flags;
    const char* arguments;
    const char* help; ///< Lines of up to 51 characters. Null hides the command.

    bool Has(Flag flag) const { return flags & flag; }
};

/// Ignores case. Returns null for an unknown word.
const EngineCommand* FindEngineCommand(const String& word);

/// Runs a command whose handler is an Action.
Effects CarryOut(const EngineRequest& request, const SelectedEngines& engines);
void LogProcessed(const EngineRequest& request, const SelectedEngines& engines);

String EngineUsage();

}
