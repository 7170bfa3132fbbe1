#pragma once

#include <plonix/job.h>

namespace plonix {

/// Runs the command that `job` has for an event, if this program is the one to run it. `subject` is
/// the ID that the event is about; a job with another ID runs nothing.
///
/// A command that is waited for and fails makes the job Unsuccessful. Other failures are only logged.
void RunEventCommand(Job& job, Job::EventBit event, const UID& subject);

}
