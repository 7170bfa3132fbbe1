#pragma once

#include <memory>

#include <plonix/stringhelpers.h>
#include <zelk/uid.h>

namespace plonix {
using namespace zelk;

class ChangeFeed;
class Engine;
class EngineInfo;
struct EngineHistoryElement;

/// All engines of the farm, as the master last reported them. For the GUI thread only, except where
/// noted.
class EngineList {
public:
    using Engines = map<UID, std::shared_ptr<EngineInfo>>;

    struct Counts {
        uint64 total = 0;
        uint64 online = 0;
        uint64 active = 0; ///< Engines with running units of work.
    };

    EngineList() = delete;

    /// Returns null for an unknown engine.
    static std::shared_ptr<EngineInfo> FindEngine(const UID& id);
    static const Engines& GetAllEngines();
    static Counts GetCounts();
    /// Thread-safe. Returns null for an unknown engine.
    static std::shared_ptr<const Engine> GetSharedEngine(const UID& id);
    /// Thread-safe. Ordered by ID.
    static vector<std::shared_ptr<const Engine>> GetSharedEngines();

    /// Engine lists subscribe to it.
    static ChangeFeed& Changes();

    // Changes by the user, which start from EngineInfo::GetLatestEngine and GetLatestOptions

    static void SendEngine(const Engine& engine);
    /// Replaces all options of the product.
    static void SendOptions(const set<UID>& engines, const UID& product, const OptionMap& options);
    /// For a new connection. The master may not have received what was sent in the last one.
    static void ForgetSent();

    // For the handlers of the master's messages

    /// Adds the engine or updates the record that it already has.
    static void InsertEngine(const Engine& engine);
    static void RemoveEngine(const UID& id);
    /// Marks the lists and watchers that show the engine. The engine may be unknown.
    static void RefreshEngine(const UID& id);
    /// Returns false if the engine is unknown.
    static bool SetOptions(const UID& id, const UID& product, const OptionMap& options);
    /// Removes the settings that equal those of a changed default engine, as the master does.
    static void ConformDefaults();
    static void ConformOptions(const UID& product, const OptionMap& defaults);
    static void SetHistory(const UID& id, const deque<EngineHistoryElement>& history);
    /// Ignored unless the client keeps the engine's history.
    static void AppendHistory(const UID& id, const EngineHistoryElement& element);
    /// Asks again for the histories that the client keeps.
    static void RenewHistories();
    static void Clear();

    /// Begins a full report by the master. EndReport removes the engines that it did not contain.
    static void BeginReport();
    static void EndReport();
};

/// Returns the engine's name, or its ID if the engine is unknown. Thread-safe.
String GetEngineName(const UID& engine);

}
