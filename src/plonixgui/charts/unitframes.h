#pragma once

#include <plonix/frameset.h>

namespace plonix {

class Job;

/// Returns the frames that a unit of work renders, by its name in the job's history. Empty for units
/// without frames, such as slices.
FrameSet GetUnitFrames(const Job& job, const String& unit);

}
