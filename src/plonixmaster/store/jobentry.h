#pragma once

#include <atomic>
#include <optional>

#include <plonix/job.h>
#include <zelk/adaptivemutex.h>

#include "store/jobindex.h"

namespace plonix {

class Jobs;

/// One held job. It outlives its removal from the collection for as long as somebody points to it.
class JobEntry {
public:
    explicit JobEntry(std::shared_ptr<Job> job);

    const UID& ID() const { return m_ID; }
    /// The state after the latest change, which nobody modifies. Takes only a leaf lock.
    std::shared_ptr<const Job> Published() const { return m_Published.Copy(); }

private:
    friend class Jobs;
    friend class LockedJob;

    struct State {
        std::shared_ptr<Job> job;
        std::optional<JobIndex::Key> key; // under which the job is listed for dispatch
        bool listedPerEngine = false;
        set<UID> owners;
        bool deleteWhenFinished = false;
        bool awaitsEngines = false;
        bool finishClaimed = false;
    };

    using GuardedState = Guarded<State, AdaptiveMutex>;

    const UID m_ID;
    GuardedState m_State; // the entry lock
    Guarded<std::shared_ptr<const Job>> m_Published;
    std::atomic<bool> m_Erased = false; // changed under the entry lock
};

/// A held job under its entry lock; false if the job is unknown or has been erased. Movable.
///
/// Every operation that changes the job also publishes it, and saves and relays it as stated. While
/// holding one, never trigger an event, run a command or lock another job. Queue the notifications
/// about a change before releasing it, so that they keep the order of the changes.
class [[nodiscard]] LockedJob {
public:
    enum class Relay { No, Yes };

    LockedJob() = default;
    LockedJob(LockedJob&& other) noexcept { *this = std::move(other); }
    LockedJob& operator=(LockedJob&& other) noexcept;

    explicit operator bool() const { return m_State.has_value(); }
    void Unlock() { m_State.reset(); }

    /// The held job itself. After changing it directly, call Save.
    Job& operator*() const { return *Shared(); }
    Job* operator->() const { return Shared().get(); }
    /// For a message that is sent under this lock.
    const std::shared_ptr<Job>& Shared() const { return State().job; }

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

    // The owners of a job that was deleted while its units ran are unknown after a restart. The job
    // waits for the engines to report them, and that wait counts as an owner.

    void AwaitEngines();
    /// Makes a reported unit an owner if the job waits.
    void AdoptUnit(const UID& unit);
    /// Returns false if the job does not wait.
    [[nodiscard]] bool EndWaitForEngines();

private:
    friend class Jobs;

    /// Locks the entry even if it has been erased.
    LockedJob(Jobs& jobs, std::shared_ptr<JobEntry> entry);

    JobEntry::State& State() const { return **m_State; }
    void AddOwner(const UID& unit);
    void UpdateIndex();

    Jobs* m_Jobs = nullptr;
    std::shared_ptr<JobEntry> m_Entry;
    std::optional<JobEntry::GuardedState::Hold> m_State; // released before m_Entry
};

}
