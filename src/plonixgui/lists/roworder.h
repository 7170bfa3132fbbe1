#pragma once

#include <functional>
#include <memory>
#include <unordered_map>

#include <zelk/uid.h>

#include "lists/sortkey.h"

namespace plonix {
using namespace zelk;

/// The rows of a list: which records it shows, and in which order. Knows no window.
///
/// Keeps all records sorted, also those that the filter hides, so that only changed records are
/// compared again and a new filter sorts nothing. Records with equal keys are ordered by their ID.
class RowOrder {
public:
    /// What the keys and the filter are computed from. Only the caller knows its type.
    using Source = std::shared_ptr<const void>;

    struct Keys {
        SortKey first;
        SortKey second;
    };

    struct Record {
        UID id;
        Keys keys;
        bool shown = true; ///< Whether the record passes the filter.
        Source source{}; ///< What Sort and Filter read.
    };

    struct Direction {
        bool firstAscending = true; ///< Also applies to the IDs.
        bool secondAscending = true;

        bool operator==(const Direction&) const = default;
    };

    /// Replaces all records. Their IDs must differ.
    void Assign(vector<Record> records, Direction direction);
    /// Adds or replaces some records and removes others, and moves only those.
    void Update(vector<Record> changed, const vector<UID>& removed);
    /// Gives all records new keys. `keysOf` also receives the old ones.
    void Sort(Direction direction,
              const std::function<Keys(const Source& source, const Keys& old)>& keysOf);
    /// Decides again which records are shown.
    void Filter(const std::function<bool(const Source&)>& passes);
    /// Keeps the source of a record alive until the record is next updated or removed.
    void KeepSource(const UID& id);
    void Clear();

    // The rows

    size_t Size() const { return m_Rows.size(); }
    /// Returns the null ID beyond the last row.
    UID operator[](size_t row) const;
    /// Returns -1 if the record is unknown or hidden.
    int RowOf(const UID& id) const;
    bool IsShown(const UID& id) const;
    /// Returns null beyond the last row, and if the source no longer exists.
    Source SourceOf(size_t row) const;

private:
    struct Entry {
        UID id;
        Keys keys;
        std::string key; ///< Sorts like the whole record.
        bool shown = false;
        std::weak_ptr<const void> source; ///< A hidden list must not keep deleted records.
        const void* address = nullptr; ///< Of the source.
        Source kept; ///< The source or null.
    };
    using Sorted = vector<Entry*>;

    void Encode(const Record& record, Entry& entry) const;
    void SetKeys(Keys keys, Entry& entry) const;
    static void Sort(Sorted& entries);
    static size_t PositionIn(const Sorted& sorted, const Entry* entry);
    static void Remove(Sorted& sorted, const Sorted& removed);
    static void Insert(Sorted& sorted, const Sorted& added);
    static Sorted Shown(const Sorted& entries);
    /// Returns all entries, sorted by the addresses of their sources. Reading 50,000 jobs in another
    /// order takes half as long again.
    vector<std::pair<const void*, Entry*>> InMemoryOrder() const;

    Direction m_Direction;
    std::unordered_map<UID, Entry> m_Entries;
    Sorted m_Sorted; // all records
    Sorted m_Rows; // the shown ones
};

}
