#pragma once

#include <functional>

#include <plonix/jobhistory.h>

#include "host.h"

namespace plonix {

/// The histories of the jobs: a cache in front of their files, which one thread reads and writes.
///
/// Thread-safe. Each history has an object lock, which may be taken under its job's entry lock.
class HistoryMap {
public:
    /// Records an element, relays it to the mirrors and queues it for the file and for the watchers
    /// of the job. Triggers no event.
    void PushHistoryElement(const Job& unit, const UID& engine, const WorkHistoryElement& element);
    /// Replaces a history, and its file, with the one that the primary sent.
    void Set(const UID& job, JobHistory history);

    /// Sends the job's history to the client, now or once it has been loaded. A mirror receives the
    /// form for masters.
    void SendTo(const UID& job, const Client& client);

    // Neither of these waits for a load.

    /// The number of units in the history; 0 while it is not in memory.
    uint64 GetFinishedWorkCount(const UID& job);
    Time GetAverageWorkTime(const UID& job) const;

    /// Drops the records of idle histories. Does nothing if it ran less than 15 seconds ago.
    void Prune(Time now, const std::function<bool(const UID& job)>& hasWorkOut);
};

}
