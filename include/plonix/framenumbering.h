#pragma once

#include <memory>

#include <plonix/frameset.h>

namespace plonix {

class Job;

/// How the frames that a job renders correspond to the numbers of its images.
///
/// Without "SequenceBy", "RenumberStart" and "RenumberBy", an image has the number of its frame.
struct FrameNumbering {
    static FrameNumbering Of(const Job& job);

    /// Returns the number of the first image that a unit writes if it begins with this frame.
    double NumberOf(int64 frame) const;

    bool renumbers = false;
    int firstFrame = 0; ///< The frame whose image has the number `start`.
    int start = 0;
    double increment = 1; ///< From one image to the next.
    double step = 1; ///< From one rendered frame to the next, which may lie between whole frames.
};

/// Returns the step from one frame that a job's renderer renders to the next, if that is a whole
/// number above 1. Otherwise all frames are rendered, and the result is 1.
int GetWholeFrameStep(const Job& job);

/// Returns a new job that does all the work of `job` again.
std::shared_ptr<Job> CreateRepeatedJob(const Job& job);

/// Returns a new job that renders these frames of `job` again, into the same images. Returns null if
/// the job does not render any of them, or does not accept the range.
std::shared_ptr<Job> CreateRepeatedJob(const Job& job, FrameSet frames);

}
