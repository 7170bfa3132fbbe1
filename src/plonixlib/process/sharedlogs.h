#pragma once

#include <plonix/saver.h>
#include <zelk/guarded.h>
#include <zelk/optionsfile.h>

namespace plonix {

/// Remembers, across restarts, which file shares hold the captured output of each job, so that they
/// can be withdrawn when the job is deleted.
///
/// Thread-safe. The list is written in the background, at most once a second, and on destruction.
class SharedLogs {
public:
    /// Reads "JobLogs.ini".
    SharedLogs();

    void Add(const UID& job, const UID& share);
    /// Forgets the job and returns its shares.
    vector<UID> Remove(const UID& job);

private:
    void Restore();
    void ScheduleSave();
    void Save();

    Guarded<map<UID, vector<UID>>> m_Shares;
    OptionsFile m_File;
    Saver m_Saver; // last, because its destructor calls Save
};

/// Offers a captured-output file to other machines until its job is deleted. Returns the share's
/// ID, or a null ID if the application is not running.
UID ShareJobLog(const UID& job, const Path& file);

}
