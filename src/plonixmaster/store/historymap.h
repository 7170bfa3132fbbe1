#pragma once

#include <cstdio>
#include <functional>
#include <unordered_map>

#include <plonix/clock.h>
#include <plonix/frameset.h>
#include <plonix/saver.h>
#include <zelk/adaptivemutex.h>
#include <zelk/guarded.h>

#include "base/host.h"
#include "store/historyfiles.h"
#include "store/trystatistics.h"

namespace plonix {

class Jobs;
class Masters;
class Watchers;

/// The histories of the jobs: a cache in front of their files, which one thread reads and writes.
///
/// Thread-safe. Each history has an object lock, which may be taken under its job's entry lock.
class HistoryMap {
public:
    /// Only stores the reference to `jobs`, which is still being constructed.
    HistoryMap(Jobs& jobs, const Database& database, Host& host, Masters& masters,
               Watchers& watchers);

    /// Records an element, relays it to the mirrors and queues it for the file and for the watchers
    /// of the job. Triggers no event. If `runTime` is known for a unit that ends, the job's
    /// average does not depend on the recorded times, which change with the clock.
    void PushHistoryElement(const Job& unit, const UID& engine, const WorkHistoryElement& element,
                            std::optional<Time> runTime = std::nullopt);
    /// The same for a mirror, which may already have the element from a full update.
    void PushFromPrimary(const Job& unit, const UID& engine, const WorkHistoryElement& element);
    /// Adds a note to the complete units with these frames. Does nothing while the history is being
    /// loaded.
    void AddNote(const UID& job, const FrameSet& frames, const String& note);
    /// Replaces a history, and its file, with the one that the primary sent.
    void Set(const UID& job, JobHistory history);

    /// Sends the job's history to the client, now or once it has been loaded. A mirror receives the
    /// form for masters.
    void SendTo(const UID& job, const Client& client);

    // None of these waits for a load.

    /// The number of units in the history; 0 while it is not in memory.
    uint64 GetFinishedWorkCount(const UID& job);
    Time GetAverageWorkTime(const UID& job) const;

    // See TryStatistics.

    Time GetAverageWorkTime(const UID& job, const String& unitName) const;
    Time GetLongestStop(const UID& job, const String& unitName) const;

    /// Drops the records of idle histories. Does nothing if it ran less than 15 seconds ago.
    void Prune(TimePoint now, const std::function<bool(const UID& job)>& hasWorkOut);

    // Both wait for the queued loads, and so for the answers to earlier calls of SendTo. Call them
    // without a lock.

    void AwaitLoads();
    /// Also tries all writes. Returns false if one failed.
    bool Flush() { return m_Writer.Flush(); }

    void ReportStatistics(FILE* out) const;

private:
    friend class Jobs;

    enum class Start { Empty, InFile };
    enum class Source { ThisMaster, Primary };

    struct PendingLoad;
    struct State;
    using Entry = std::shared_ptr<Guarded<State, AdaptiveMutex>>;

    // For Jobs, which keeps one history for each job that it holds

    void Add(const UID& job, Start start);
    /// Also deletes the file.
    void Erase(const UID& job);
    void Clear();
    /// Returns a copy of the history if its file lacks any of it.
    std::optional<JobHistory> GetUnwritten(const UID& job) const;
    /// Returns false if the history is already in memory.
    bool Preload(const UID& job);
    /// Relays the whole history, now or once it has been loaded.
    void RelayToMirrors(const UID& job);

    /// Both wait for their turn on the writer's thread, and throw on failure.
    std::string ReadFile(const UID& job);
    void RestoreFile(const UID& job, const std::string& contents);

    void RecoverStash();
    void BeginFullUpdate();
    void EndFullUpdate();
    void AbandonFullUpdate();

    Entry Find(const UID& job) const;
    /// Calls `use(State&)` under the history's lock, unless the job is not held.
    void With(const UID& job, auto use) const;
    bool WasReceived(const UID& job) const;
    void Push(const Job& unit, const UID& engine, const WorkHistoryElement& element,
              std::optional<Time> runTime, Source source);

    /// Returns null if the history is in memory, and otherwise the load that is queued for it.
    PendingLoad* EnsureLoaded(const UID& job, State& state);
    void Load(const Job& job, const std::shared_ptr<PendingLoad>& load);
    /// Stores a complete history, and sends it to everybody who is waiting for it.
    void Complete(const UID& job, State& state, JobHistory& history);
    void SupplyFinishedTime(const UID& job, Time latest);

    // Both do nothing without a database. After a failure the whole file is written again.

    void PostWrite(const UID& job, Saver::Task write, Saver::Delay delay = {});
    /// Lets the writer's thread write the history that is in memory by then.
    void RewriteLater(const UID& job, State& state);

    void Rewrite(const UID& job);
    /// Unloads a history that was loaded only for a mirror, or that a mirror has received.
    void UnloadIfUnused(State& state);
    /// Frees the records on the writer's thread, because a large history takes a while.
    void Unload(State& state);

    Jobs& m_Jobs;
    const Database& m_Database;
    Host& m_Host;
    Masters& m_Masters;
    Watchers& m_Watchers;

    Guarded<std::unordered_map<UID, Entry>, AdaptiveMutex> m_Entries; // a leaf
    Guarded<TimePoint> m_NextPrune;
    Stash m_Stash;
    HistoryFiles m_Files; // used only on the writer's thread
    Saver m_Writer; // saves only the histories that are written as a whole
};

}
