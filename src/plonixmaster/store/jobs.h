#pragma once

#include <cstdio>

#include <plonix/saver.h>

#include "base/host.h"
#include "store/database.h"
#include "store/historymap.h"
#include "store/jobentry.h"
#include "store/recentlydeletedjobs.h"

namespace plonix {

class Masters;
class Watchers;
struct ArchivedJob;

/// The master's jobs, their files and their histories.
///
/// Thread-safe. The collection's own lock is a leaf.
class Jobs : public Store {
public:
    /// How a deletion ended. Called on the saver's thread, without an entry lock.
    struct DeletionListeners {
        std::function<void(const Job&)> deleted;
        /// The archive could not be written, so the job is held again.
        std::function<void(const Job&)> kept;
    };

    Jobs(const Database& database, Host& host, Masters& masters, Watchers& watchers);
    ~Jobs() override;

    /// Call it before the first job is erased.
    void SetDeletionListeners(DeletionListeners listeners) { m_Listeners = std::move(listeners); }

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
    /// The unfinished jobs that run once on each engine.
    vector<UID> GetPerEngineJobs() const { return m_Index.GetPerEngine(); }
    /// Counts every publication, insertion and removal of a job.
    uint64 ChangeCount() const;

    // Changes

    LockedJob FindAndLock(const UID& id);

    /// Adds a job that a client submitted, with an empty history. Its file is written on this thread
    /// before anybody can see the job. Nothing is relayed: call Save, and notify the clients, before
    /// unlocking the job. Returns false if the job is already held or could not be written.
    LockedJob InsertNew(const std::shared_ptr<Job>& job);
    /// Adds or replaces a job, with its progress, as the primary sent it.
    void InsertFromPrimary(const std::shared_ptr<Job>& job);

    /// Loads the files of the jobs that are neither held nor recently deleted, and returns their IDs.
    vector<UID> Rescan();
    /// Revives an archived job and deletes the archive. Returns the null ID on failure.
    UID LoadFromArchive(const Path& archive);
    /// Expires the record of recently deleted jobs.
    void Cull(TimePoint now);

    HistoryMap& Histories() { return m_Histories; }

    void Load() override;
    bool Flush() override;
    void Clear() override;
    void BeginFullUpdate() override;
    void EndFullUpdate() override;
    void AbandonFullUpdate() override;

    void ReportStatistics(FILE* out) const;

private:
    friend class LockedJob;

    /// Jobs are added and removed only inside the saver's exclusion for their ID.
    LockedJob Add(const std::shared_ptr<Job>& job, HistoryMap::Start history);
    LockedJob WriteAndAdd(const std::shared_ptr<Job>& job);
    /// Sends a job that the mirrors do not have, with its history.
    void RelayWithHistory(const UID& id);
    bool IsHeld(const UID& id) const { return m_Index.Find(id) != nullptr; }

    void Write(const UID& id) const;
    void RecoverStash();
    /// Returns false if `read` throws.
    bool Load(const Path& file, const std::function<std::shared_ptr<Job>()>& read);
    vector<UID> LoadFiles();
    bool Revive(const ArchivedJob& archived, const Path& archive);
    void AddLoaded(const std::shared_ptr<Job>& job, const Path& file);

    void RestoreUnwritten();

    void QueueDeletion(const std::shared_ptr<JobEntry>& entry);
    /// Waits until an erased job is gone, so that its ID can be used again.
    void AwaitDeletion(const UID& id);
    bool Archive(const Job& job, const String& folder);
    void Delete(const std::shared_ptr<JobEntry>& entry);
    void Keep(const std::shared_ptr<JobEntry>& entry);

    struct Unwritten {
        std::string job; // what its file should contain
        std::optional<JobHistory> history; // empty if its file is complete
    };

    const Database& m_Database;
    Host& m_Host;
    Masters& m_Masters;
    Watchers& m_Watchers;
    DeletionListeners m_Listeners;

    JobIndex m_Index;
    RecentlyDeletedJobs m_RecentlyDeleted;
    std::atomic<uint64> m_ChangeCount = 0;
    Stash m_Stash;
    /// The cleared jobs whose latest state is not on disk, until the next load or the end of a full
    /// update. Used only on the main thread.
    map<UID, Unwritten> m_Unwritten;
    HistoryMap m_Histories;
    Saver m_Saver;
};

}
