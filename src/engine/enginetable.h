#pragma once

#include <plonix/engine.h>

namespace plonix {

class Message;
struct EngineTargets;

/// What the master has reported about one engine.
struct KnownEngine {
    Engine record;
    ProductOptions options;
    map<UID, String> work; ///< The names of the running units, by their IDs.
};

/// Copies of the engines that a request applies to, in ID order.
using SelectedEngines = vector<KnownEngine>;

/// The engines of the farm, assembled from messages. Not thread-safe.
class EngineTable {
public:
    /// Applies an engine's record, options or removal, or the start or end of a unit. Ignores other
    /// messages, and details of engines whose record has not arrived.
    void Apply(const Message& message);

    /// Removes the settings that equal those of a changed default engine, as the master does.
    void ConformDefaults();
    void ConformOptions(const UID& product, const OptionMap& defaults);

    bool Contains(const UID& engine) const { return m_Engines.contains(engine); }
    SelectedEngines Select(const EngineTargets& targets) const;

private:
    void AddWork(const UID& engine, const PlonixObject& unit);
    void RemoveWork(const UID& unit);

    map<UID, KnownEngine> m_Engines;
    map<UID, UID> m_EngineOfWork;
};

/// Returns the engines whose record or options the message replaces.
set<UID> EnginesChangedBy(const Message& message);

}
