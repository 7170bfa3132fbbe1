#pragma once

#include <functional>

#include "store/jobs.h"

// How a job ends on the primary.
//
// A job is done when it has no owners, and is either finished or without work. Whoever makes it
// done finds that out in the same hold of the entry lock, and hands the lock to FinishJob. So
// one thread is responsible for each end. Likewise, a job without owners is erased by whoever
// marked it with DeleteWhenFinished, and any other by the end of its last owner.
namespace plonix {

struct Farm;

enum class Validation { Skip, Run };

bool IsDone(const LockedJob& job);

/// A single job offers no work while its status says that it runs. An outdated edit or a late start
/// report can leave that status behind, and must not make the job count as done. Call this first.
void ResumeIfOnlyMarkedAsStarted(Farm& farm, LockedJob& job);

/// Finishes a job that has just become done, and deletes it if a user or its disposition asks for
/// that. Validation runs without the lock; a job that is reopened meanwhile continues.
void FinishJob(Farm& farm, LockedJob job, Validation validation);

/// Ends those of the loaded jobs that were waiting for their units when the master stopped, and whose
/// units no engine has reported: jobs that were deleted, and those whose passes were stopped before
/// there was an image. Call it when the engines have had time for that.
void EndAbandonedJobs(Farm& farm, const vector<UID>& loaded);

/// Lets the jobs that merge their stopped passes continue without the images of the engines for which
/// `isGone` returns true.
void GiveUpLostImages(Farm& farm, const std::function<bool(const UID& engine)>& isGone);

}
