#pragma once

#include <atomic>
#include <optional>

#include <plonix/clock.h>
#include <plonix/engine.h>
#include <zelk/guarded.h>
#include <zelk/lock.h>

#include "base/host.h"
#include "base/packedenginehistory.h"

namespace plonix {

class EngineHistoryElementMsg;
class Job;

/// The master's record of an engine: its settings and facts, its options for each product, its
/// history and the units of work that are booked on it.
///
/// Every member is thread-safe and takes only leaf locks, so code under a job's entry lock
/// may read the record. `Lock` additionally orders the changes that are relayed or announced.
class ClientEngine : public Engine {
public:
    /// What the running units occupy.
    struct Load {
        int units = 0;
        int cpus = 0;
        int ram = 0;
        bool maintenance = false; // the unit booked last came from the maintenance queue
    };

    ClientEngine() = default;
    explicit ClientEngine(const Engine& engine) : Engine(engine) {}

    /// The object lock. Recursive; may be taken under a job's entry lock.
    CommonMutex<>::Hold Lock() const { return CommonMutex<>::Hold(m_ObjectLock); }

    // Booked units. Their GPUs are part of the record's values, so the primary calls the operations
    // that return true for a change of the ready GPUs through Engines::Edit.

    /// Books the unit with its cores, memory and GPUs, and counts it for its job. A unit that is
    /// already booked only counts as running again, and has its GPUs taken again.
    bool InsertRunningWork(const Job& unit);
    /// Undoes all of that, also for a unit that is pending or lost, and restarts the idle time.
    bool DelRunningWork(const UID& unit);
    /// Makes the ready GPUs those of "UseGPUs" that no booked unit holds.
    bool RefreshReadyGPUs();
    /// Takes over the values that a client sent, except for the status and the ready GPUs, which
    /// may be stale. Needs the object lock.
    void ReplaceValues(const Engine& sent);

    /// Marks a booked unit as sent, until the engine reports on it. The earliest time counts. The
    /// latest possible time stands for a unit that has yet to be sent.
    void AddPendingWork(const UID& unit, TimePoint sent);
    void DelPendingWork(const UID& unit);
    /// Whether the unit is booked, but has not been sent because its job's command still runs.
    bool IsUnsent(const UID& unit) const;
    /// Removes and returns the pending units that were sent at or before `cutoff`.
    vector<UID> TakePendingWork(TimePoint cutoff);
    /// The same for those that were sent after `cutoff` and no longer count as running.
    vector<UID> TakeUndeliveredWork(TimePoint cutoff);

    /// Records the connection that carries the unit. Returns false unless it counts as running.
    [[nodiscard]] bool SetConnectionOf(const UID& unit, const Client& connection);
    /// Empty if this master has not sent the unit. Null if the connection no longer exists.
    std::optional<Client> ConnectionOf(const UID& unit) const;

    set<UID> GetRunningWork() const;
    Load GetLoad() const;
    bool IsWorkingOnJob(const UID& job) const;

    // Status

    /// Returns the units that were running. They stay booked, but no longer count as running.
    [[nodiscard]] set<UID> SetOffline(bool asleep);
    /// Between these two calls the engine gets no work, even if it is online. They may nest.
    void BeginConnecting() { ++m_Connecting; }
    void EndConnecting() { --m_Connecting; }
    bool IsConnecting() const { return m_Connecting > 0; }
    void ResetIdleTime(TimePoint now);
    /// When the engine may be sent to sleep, by its current settings. Empty if it may not.
    std::optional<TimePoint> SleepTime() const;

    // Options for products

    map<UID, OptionMap> TypeOptions() const;
    /// Empty options remove the product's entry.
    void SetTypeOptions(const UID& type, const OptionMap& options);
    /// Removes the options that equal `defaults`. Returns true if there were any.
    bool ConformTypeOptions(const UID& type, const OptionMap& defaults);

    // History

    /// Appends an element with the current time, and returns the message that announces it.
    std::shared_ptr<EngineHistoryElementMsg> PushHistoryElement(const String& text, const UID& job);
    void PushHistoryElement(const EngineHistoryElement& element);
    bool HasHistoryElement(const EngineHistoryElement& element) const;
    EngineHistory History() const;
    /// Returns the message that announces the newest element, or null if there is none.
    std::shared_ptr<EngineHistoryElementMsg> NewestHistoryElement() const;

    // Forms

    String Report() const;
    void DoPack(OutStream& out) const;
    /// Throws if the data is damaged.
    void DoUnpack(InStream& in, unsigned int version);
    /// Takes over what DoPack writes: the values, the options and the history.
    void CopyStoredState(const ClientEngine& other);

private:
    struct Booking {
        UID job;
        int cpus = 0;
        int ram = 0;
        vector<String> gpus;
        bool running = true;
        std::optional<TimePoint> pendingSince = std::nullopt;
        std::optional<Client::weak_type> connection = std::nullopt;
    };

    struct Books {
        map<UID, Booking> units;
        bool maintenance = false;
        std::optional<TimePoint> idleSince; // empty while the engine is offline
    };

    vector<UID> TakePendingWorkIf(const std::function<bool(const Booking&)>& matches);
    /// Returns a copy of `values` with the ready GPUs that follow from the bookings.
    Engine WithReadyGPUs(Engine values) const;

    mutable CommonMutex<> m_ObjectLock;
    std::atomic<int> m_Connecting = 0;
    Guarded<Books> m_Books;
    Guarded<ProductOptions> m_TypeOptions;
    Guarded<PackedEngineHistory> m_History;
};

}
