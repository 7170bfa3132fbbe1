#pragma once

#include <cstdio>

#include <plonix/job.h>

#include "host.h"
#include "store/database.h"
#include "store/historymap.h"

namespace plonix {

class Masters;
class ShellsToNotify;

/// One held job. It outlives its removal from the collection for as long as somebody points to it.
class JobEntry {
public:
    const UID& ID() const;
    /// The state after the latest change, which nobody modifies. Takes only a leaf lock.
    std::shared_ptr<const Job> Published() const;
};

/// A held job under its entry lock; false if the job is unknown or has been erased. Movable.
///
/// Every operation that changes the job also publishes it, and saves and relays it as stated. While
/// holding one, never trigger an event, run a command or lock another job. Queue the notifications
/// about a change before releasing it, so that they keep the order of the changes.
class [[nodiscard]] LockedJob {
public:
    enum class Relay { No, Yes };

    explicit operator bool() const;
    void Unlock();

    /// The held job itself. After changing it directly, call Save.
    Job& operator*() const;
    Job* operator->() const;
    /// For a message that is sent under this lock.
    const std::shared_ptr<Job>& Shared() const;

    void Publish();
    /// Publishes, marks the job for saving and optionally relays the whole job.
    void Save(Relay relay);
    /// Takes over the values of `job` except "Created", and on request its progress. Saves and relays.
    void Replace(const Job& job, bool withDistributor);
    /// Returns false if the job refuses the value. A date in `value` is replaced with the number that
    /// was stored. Saves, and relays the one value.
    [[nodiscard]] bool ModifyParameter(const String& name, String& value);

    // Units of work. The job's owners are the units that hold work from its distributor.

    /// Makes the unit an owner. Returns null if the distributor has nothing for the engine.
    std::shared_ptr<Job> GetNextChildJob(const Engine& engine);
    /// Returns true if the unit is an owner, or the distributor accepts it as one. Saves and relays.
    [[nodiscard]] bool ChildJobStarted(const Job& unit, const Engine& engine);
    /// Returns the distributor's value for "WorkFinished". The unit stays an owner. Saves and relays.
    String ChildJobFinished(const Job& unit);
    /// Returns the name of the job's value that changed as a result, and then saves and relays.
    String ModifyChildParameter(const Job& unit, const String& name, const String& value);
    bool IsOwner(const UID& unit) const;
    void RemoveOwner(const UID& unit);
    size_t OwnerCount() const;

    // The end of the job

    void DeleteWhenFinished();
    bool IsDeleteWhenFinished() const;
    /// Returns true for the one caller that may process the end of the job. A new owner, or a change
    /// that leaves a finished job unfinished, allows it again.
    [[nodiscard]] bool ClaimFinish();
    /// Relays the erasure and queues the removal of the files, after archiving if that is on. From
    /// now on the job is recently deleted and cannot be locked.
    void Erase();
};

/// The master's jobs, their files and their histories.
///
/// Thread-safe. The collection's own lock is a leaf.
class Jobs : public Store {
public:
    Jobs(const Database& database, Host& host, Masters& masters, ShellsToNotify& shells);

    // Lookups. They read the published copies and take no entry lock.

    /// Returns null for an unknown job.
    std::shared_ptr<const Job> FindPublished(const UID& id) const;
    /// Returns a private copy with its progress, or null.
    std::shared_ptr<Job> Find(const UID& id) const;
    /// Returns the ID in braces for an unknown job.
    String FindJobName(const UID& id) const;
    /// In ascending order.
    vector<UID> GetAllJobs() const;
    /// Returns the null ID for a unit that was never handed out or reported.
    UID GetWorkParentID(const UID& unit) const;
    /// True for 90 seconds after the job was erased.
    bool WasDeletedRecently(const UID& id) const;

    /// The jobs of one queue and pool that are neither finished nor paused, in no particular order.
    /// `UID::Full` means every pool.
    vector<std::shared_ptr<const JobEntry>> GetJobsForPool(const UID& pool, int queue) const;
    /// Counts every publication, insertion and removal of a job.
    uint64 ChangeCount() const;

    // Changes

    LockedJob FindAndLock(const UID& id);

    enum class InsertResult { Inserted, AlreadyHeld, WriteFailed };
    /// Adds a job that a client submitted, with an empty history. Its file is written on this thread
    /// before anybody can see the job. Nothing is relayed: lock the job and call Save.
    [[nodiscard]] InsertResult InsertNew(const std::shared_ptr<Job>& job);
    /// Adds or replaces a job, with its progress, as the primary sent it.
    void InsertFromPrimary(const std::shared_ptr<Job>& job);

    /// Loads the files of the jobs that are neither held nor recently deleted, and returns their IDs.
    vector<UID> Rescan();
    /// Revives an archived job and deletes the archive. Returns the null ID on failure.
    UID LoadFromArchive(const Path& archive);
    /// Expires the record of recently deleted jobs.
    void Cull(Time now);

    HistoryMap& Histories();
    const HistoryMap& Histories() const;

    void Load() override;
    void Flush() override;
    void Clear() override;
    void BeginFullUpdate() override;
    void EndFullUpdate() override;
    void AbandonFullUpdate() override;

    void ReportStatistics(FILE* out) const;
};

}
