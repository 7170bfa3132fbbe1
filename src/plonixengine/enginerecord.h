#pragma once

#include <plonix/engine.h>
#include <zelk/guarded.h>

#include "masterlink.h"

namespace plonix {

/// This worker's engine: the facts about its machine and the settings that the master holds for it.
///
/// Thread-safe. Never sends while it holds its lock.
class EngineRecord {
public:
    /// What distinguishes one engine from the others.
    struct Identity {
        static Identity OfThisMachine();
        bool operator==(const Identity&) const = default;

        UID id;
        String name;
        unsigned int cores = 0;
    };

    explicit EngineRecord(MasterLink& master) : m_Master(master) {}

    /// Gathers the machine facts. Call it once, before other threads use the record.
    void Initialize(const Identity& identity, const Time& startTime, const UID& historyLog);

    Engine Get() const { return m_State.Lock()->engine; }
    UID ID() const { return m_Identity.id; }
    /// Marks the engine as online and returns the record to announce to a master.
    Engine GoOnline();

    /// Takes over the master's record of this engine. If that describes the wrong machine, sends it
    /// back corrected instead.
    void Update(const Engine& received);
    /// Removes the settings that equal those of a changed default engine, as the master does.
    void ConformDefaults() { m_State.Lock()->engine.ConformDefaults(); }
    /// False until Update has accepted a record. Sending the record before then
    /// would replace the master's settings for this engine with the defaults.
    bool HasSettings() const { return m_State.Lock()->hasSettings; }

    /// Sends the record if HasSettings.
    void SetInfoPort(unsigned short port);
    /// Sends the record.
    void Disable(const String& note);

private:
    struct State {
        Engine engine;
        IPPeer infoPeer;
        bool hasSettings = false;
    };

    void Publish();

    MasterLink& m_Master;
    Identity m_Identity;
    Time m_StartTime;
    Guarded<State> m_State;
};

}
