#pragma once

#include <zelk/path.h>
#include <zelk/uid.h>

namespace plonix {
class Job;
}

/// The job directories under "LocalCopies" that this program deletes when their job finishes.
/// Thread-safe.
namespace plonix::localcopies {

using namespace zelk;

/// A file in a job's directory with the first-work command that has succeeded on this machine.
inline constexpr const char* k_FirstWorkMarker = "first.txt";

/// Returns a copy in the job's directory whose paths are translated for this machine, or `source` if
/// there is nothing to translate.
Path TranslatedCopy(const Job& job, const Path& source);
/// Returns a path of the translated copy that ends with that of its source, because scenes can name
/// their images after their own directories. Returns `copy` where no link can be created.
Path LinkedCopy(const Job& job, const Path& copy, const Path& source);
/// Returns whether both files exist and `file` is not older than `source`.
bool IsUpToDate(const Path& file, const Path& source);
/// Returns whether the file lies in some job's directory. Creates no directory.
bool Contains(const Path& file);
/// Returns the first of a unit's images that is named after the path of a copy, or an empty path.
Path FindNamedAfterCopy(const Job& job, const vector<Path>& images);

/// Adds the directories that an earlier run left behind.
void WatchExisting();
/// Returns the jobs that have a directory.
vector<UID> GetJobs();
/// Does nothing if the job's directory is not being watched.
void RemoveFolder(const UID& jobID);
/// Leaves the directories on disk for the next run.
void StopWatching();

}
