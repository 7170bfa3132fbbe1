#pragma once

#include <functional>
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
    struct Record {
        UID id;
        SortKey first;
        SortKey second;
        bool shown = true; ///< Whether the record passes the filter.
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
    /// Decides again which records are shown.
    void Filter(const std::function<bool(const UID&)>& passes);
    void Clear();

    // The rows

    size_t Size() const { return m_Rows.size(); }
    /// Returns the null ID beyond the last row.
    UID operator[](size_t row) const;
    /// Returns -1 if the record is unknown or hidden.
    int RowOf(const UID& id) const;
    bool IsShown(const UID& id) const;

private:
    struct Entry {
        UID id;
        std::string key; ///< Sorts like the whole record.
        bool shown = false;

        bool operator==(const Entry&) const = default;
    };
    using Sorted = vector<const Entry*>;

    void Encode(const Record& record, Entry& entry) const;
    static void Sort(Sorted& entries);
    static size_t PositionIn(const Sorted& sorted, const Entry* entry);
    static void Remove(Sorted& sorted, const Sorted& removed);
    static void Insert(Sorted& sorted, const Sorted& added);
    static Sorted Shown(const Sorted& entries);

    Direction m_Direction;
    std::unordered_map<UID, Entry> m_Entries;
    Sorted m_Sorted; // all records
    Sorted m_Rows; // the shown ones
};

}
