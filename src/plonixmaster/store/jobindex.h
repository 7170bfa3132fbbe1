#pragma once

#include <memory>
#include <optional>
#include <unordered_map>

#include <zelk/adaptivemutex.h>
#include <zelk/guarded.h>
#include <zelk/uid.h>

namespace plonix {

using namespace zelk;

class JobEntry;

/// Finds the held jobs by ID, by their place in dispatch and by their units of work.
///
/// Thread-safe. Its locks are leaves.
class JobIndex {
public:
    using Entry = std::shared_ptr<JobEntry>;

    /// Where a job that is neither finished nor paused is listed.
    struct Key {
        int queue = 0;
        UID pool;

        auto operator<=>(const Key&) const = default;
    };

    void Insert(const Entry& entry);
    /// Does not affect the lists for dispatch.
    void Erase(const UID& job);
    /// Returns the entries that were held.
    vector<Entry> Clear();

    /// Returns null for an unknown job.
    Entry Find(const UID& job) const;
    /// In ascending order of ID.
    vector<Entry> GetAll() const;

    /// Moves a job between lists. Without a key it is in none.
    void Move(const Entry& entry, const std::optional<Key>& from, const std::optional<Key>& to);
    /// `UID::Full` means every pool.
    vector<std::shared_ptr<const JobEntry>> GetListed(const UID& pool, int queue) const;

    void SetPerEngine(const UID& job, bool listed);
    vector<UID> GetPerEngine() const;

    /// A unit that is already known keeps its job.
    void AddUnit(const UID& unit, const UID& job);
    void EraseUnitsOf(const UID& job);
    /// Returns the null ID for an unknown unit.
    UID GetParent(const UID& unit) const;
    size_t UnitCount() const { return m_Units.Lock()->parentOf.size(); }

private:
    using Entries = map<UID, Entry>;

    struct WorkParentMap {
        std::unordered_map<UID, UID> parentOf;
        map<UID, vector<UID>> unitsOf;
    };

    Guarded<std::unordered_map<UID, Entry>, AdaptiveMutex> m_Jobs;
    Guarded<map<Key, Entries>, AdaptiveMutex> m_Lists;
    Guarded<set<UID>> m_PerEngine;
    Guarded<WorkParentMap, AdaptiveMutex> m_Units;
};

}
