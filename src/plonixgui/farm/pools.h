#pragma once

#include <zelk/uid.h>

namespace plonix {
using namespace zelk;

/// The farm's pools of engines: names by ID. Thread-safe. Its changes trigger ChangePoolEvt and
/// DeletePoolEvt, on the GUI thread and after the table has changed.
class Pools {
public:
    using Table = map<UID, String>;

    Pools() = delete;

    static Table GetAll();

    // For the handlers of the master's messages, on the GUI thread

    static void Change(const Table& pools);
    static void Delete(const UID& pool);
    static void Clear();
    /// Begins a full report by the master. EndReport removes the pools that it did not contain.
    static void BeginReport();
    static void EndReport();
};

/// Returns the name of a pool, or of the engine that forms a pool of its own. The null ID is "Whole
/// System", or "None" if jobs must use a pool. Thread-safe.
String GetPoolName(const UID& pool);

}
