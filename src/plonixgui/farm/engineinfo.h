#pragma once

#include <optional>

#include <plonix/engine.h>

#include "farm/sentedits.h"

namespace plonix {
using namespace zelk;

/// An engine's own value. Without one, that of the default engine applies.
using EngineValue = std::optional<String>;

EngineValue GetOwnValue(const Engine& engine, const String& name);
void SetOwnValue(Engine& engine, const String& name, const EngineValue& value);
EngineValue GetOwnOption(const ProductOptions& options, const UID& product, const String& name);

/// The client's record of one engine. For the GUI thread only, except for the values of the engine.
///
/// The record stays the same object as long as the farm has the engine, also after a reconnection.
class EngineInfo : public Engine {
public:
    EngineInfo() = default;
    explicit EngineInfo(const Engine& engine) : Engine(engine) {}

    /// The number of running units of work, negated if the engine is disabled.
    int RunningWork() const;
    String StatusString(Time now) const;
    /// Empty if the engine has no restricted hours.
    String Restrictions() const;
    String DisplayFailures() const;

    /// The options that differ from those of the default engine, by product.
    const ProductOptions& Options() const { return m_Options; }

    /// What this client has sent and the master has not reported yet.
    const SentEdits<EngineValue>& SentSettings() const { return m_SentSettings; }
    const map<UID, SentEdits<EngineValue>>& SentOptions() const { return m_SentOptions; }
    /// The engine with these edits. The master replaces all settings at once, so each change must start
    /// from it; this record may be older.
    Engine GetLatestEngine() const;
    ProductOptions GetLatestOptions() const;

    /// Empty until RequestHistory was called and the master has answered. Each change also marks the
    /// engine's watchers.
    const EngineHistory& History() const { return m_History; }
    /// Asks the master for the history, unless that has been done.
    void RequestHistory();

private:
    friend class EngineList;

    void OnSent(const Engine& engine);
    void OnSent(const UID& product, const OptionMap& options);
    void OnReported();
    void OnReported(const UID& product);

    ProductOptions m_Options;
    SentEdits<EngineValue> m_SentSettings;
    map<UID, SentEdits<EngineValue>> m_SentOptions;
    EngineHistory m_History;
    bool m_KeepsHistory = false;
    uint64 m_Report = 0; // the refresh in which the master last reported the engine
};

}
