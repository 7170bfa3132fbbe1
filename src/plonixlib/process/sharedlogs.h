#pragma once

#include <zelk/guarded.h>

#include "base/tablefile.h"

namespace plonix {

/// Remembers, across restarts, which file shares hold the captured output of each job, so that they
/// can be withdrawn when the job is deleted.
///
/// Thread-safe. The list is written in the background, and on destruction.
class SharedLogs {
public:
    /// Reads "JobLogs.ini", without the shares that `exists` rejects. Their jobs were deleted while
    /// this program was not connected.
    explicit SharedLogs(const std::function<bool(const UID& share)>& exists);

    void Add(const UID& job, const UID& share);
    /// Forgets the job and returns its shares.
    vector<UID> Remove(const UID& job);

private:
    void Write(IniFile& file) const;

    Guarded<map<UID, vector<UID>>> m_Shares;
    TableFile m_File; // last, because its destructor calls Write
};

/// Offers a captured-output file to other machines until its job is deleted. Returns the share's
/// ID, or a null ID if the application is not running.
UID ShareJobLog(const UID& job, const Path& file);

}
