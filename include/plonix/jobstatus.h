#pragma once

/// The values of a job's "Status". A status is an `int`, because job classes add codes of their own;
/// ask the job (Job::IsFinished and so on) what a code means.
namespace plonix::JobStatus {

enum Code : int {
    Paused = -1, ///< Every negative code counts as paused.
    Pending = 0,
    Assigned = 1,
    InProgress = 2,
    Changed = 3,
    UserAborted = 4,
    Unsuccessful = 5,
    Lost = 6,
    Complete = 7,
    PermanentlyCanceled = 8,
    PermanentlyFailed = 9,
    TimedOut = 10,
    Restarted = 11,
    Orphaned = 12,
    AdministratorAbort = 13,
    AdministratorCancel = 14,
};

/// Returns a name such as "In Progress", or null for a code that is not listed above.
const char* Name(int status);

}
