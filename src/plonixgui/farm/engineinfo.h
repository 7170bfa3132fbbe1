#pragma once

#include <plonix/engine.h>

namespace plonix {
using namespace zelk;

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

    /// Empty until RequestHistory was called and the master has answered. Each change also marks the
    /// engine's watchers.
    const EngineHistory& History() const { return m_History; }
    /// Asks the master for the history, unless that has been done.
    void RequestHistory();

private:
    friend class EngineList;

    ProductOptions m_Options;
    EngineHistory m_History;
    bool m_KeepsHistory = false;
    uint64 m_Report = 0; // the refresh in which the master last reported the engine
};

}
