#pragma once

#include "enginetable.h"
#include "tools/toolapp.h"

namespace plonix {

/// The service's knowledge of the engines during one connection.
///
/// A change sends an engine's whole record, so it must start from one that holds all earlier
/// changes. The service's own changes are therefore applied at once, and the master's reports on a
/// changed engine are ignored until it has handled them. Not thread-safe.
class ServiceTables {
public:
    /// True once the first list of engines has arrived.
    bool IsComplete() const { return m_Complete; }
    const EngineTable& Engines() const { return m_Engines; }
    EngineTable& Engines() { return m_Engines; }

    void Receive(const Message& message);

    /// Returns a question that must be sent after the changes, or null if they affect no table. Its
    /// answer marks the point from which the master's reports include them.
    [[nodiscard]] std::shared_ptr<Message>
    ApplyOwnChanges(const vector<std::shared_ptr<Message>>& changes);

private:
    bool IsOutdated(const Message& report) const;

    EngineTable m_Engines;
    bool m_Complete = false;
    deque<set<UID>> m_Unconfirmed; // the engines of each unanswered question, oldest first
};

}
