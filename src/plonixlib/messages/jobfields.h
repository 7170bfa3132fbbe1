#pragma once

#include <memory>

#include <plonix/job.h>
#include <plonix/wire.h>

// A job travels as its type followed by its own binary form.
namespace plonix {

/// Returns the type. A reader creates `job` unless it is set already; a writer throws if it is null.
UID TransferJobType(Wire& wire, std::shared_ptr<Job>& job);
/// `version` is that of the program that wrote the job. Throws if the job's values contradict the
/// type that precedes it.
void TransferJob(Wire& wire, Job& job, unsigned version);

}
