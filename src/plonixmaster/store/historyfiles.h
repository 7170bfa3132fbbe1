#pragma once

#include <string>

#include <plonix/jobhistory.h>

#include "store/database.h"

namespace plonix {

/// The history files of a database that is used.
///
/// Not thread-safe. Every operation throws on failure.
class HistoryFiles {
public:
    explicit HistoryFiles(const Database& database) : m_Database(database) {}

    Path FileOf(const UID& job) const;
    /// The file must exist.
    bool HasRecords(const UID& job) const;
    /// Deletes the files without records.
    void DeleteEmpty() const;

    /// Replaces the file with one that has no records.
    void Create(const UID& job);
    /// Does not sync. First creates a missing file, or cuts a damaged one back to its last complete
    /// record and keeps a copy of it in "invalid".
    void Append(const UID& job, std::string_view record);
    void Delete(const UID& job);
    /// Frees what is remembered about the files.
    void Forget() { m_IntactSizes.clear(); }

    /// Returns the file's contents, which are empty if it is missing.
    std::string Read(const UID& job) const;
    /// Adds the file's complete records to `history`, and returns the time of the latest.
    Time Load(const Job& job, JobHistory& history) const;

private:
    const Database& m_Database;
    map<UID, int64> m_IntactSizes; // a file that has this size ends with a complete record
    UID m_LastWritten;
};

}
