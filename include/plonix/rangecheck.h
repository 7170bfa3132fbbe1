#pragma once

namespace plonix {

class Job;

/// Throws if a part of the job's "Range" is neither a whole number nor two joined by '-', such as
/// "2;4" or "1..4", and names it. Distributors would read it as other frames than the user wants.
///
/// Accepts a range with references, and any value of a job that is not split by frames.
void CheckRange(const Job& job);

/// Throws if a job that merges repeated renders would write several frames into the same file, or has
/// a numbered scene but no range.
void CheckFilesOfFrames(const Job& job);

/// For new jobs. Does both checks, and also throws if the job
/// - needs frames and has none, which the master would report as complete although nothing was
///   rendered
/// - has no slices, and would wait for ever
void CheckFrames(const Job& job);

}
