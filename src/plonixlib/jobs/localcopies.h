#pragma once

#include <zelk/uid.h>

/// The job directories under "LocalCopies" that this program deletes when their job finishes.
/// Thread-safe.
namespace plonix::localcopies {

using namespace zelk;

/// An empty file in a job's directory, created when the first unit starts on this machine.
inline constexpr const char* k_FirstWorkMarker = "first.txt";

/// Adds the directories that an earlier run left behind.
void WatchExisting();
/// Does nothing if the job's directory is not being watched.
void RemoveFolder(const UID& jobID);
/// Leaves the directories on disk for the next run.
void StopWatching();

}
