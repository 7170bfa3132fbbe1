#pragma once

#include <memory>
#include <optional>

#include <plonix/frameset.h>

namespace plonix {

class Job;

/// How the frames that a job or a unit renders correspond to the numbers of its images.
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

/// One file of a sequence that a job should write.
struct ExpectedFrame {
    int number; ///< The number in the file's name.
    /// The frame of the scene that has to be rendered for the file. Empty if the job cannot render
    /// it.
    std::optional<int> scene;

    bool operator==(const ExpectedFrame&) const = default;
};

struct ExpectedFrames {
    FrameSet Numbers() const;

    vector<ExpectedFrame> frames; ///< In the order of their numbers, which are unique.
    bool isComplete = true; ///< False if the range is too wide to list.
};

/// The largest number of files that is worth listing.
inline constexpr size_t k_MaxExpectedFrames = 1'000'000;

/// False for a number that no frame or file can have.
bool IsFrameNumber(double number);

/// Returns the files that a job writes for "Range", or a unit for its "SubRange".
ExpectedFrames ListOwnFrames(const Job& job);

/// Returns the step from one frame that a job's renderer renders to the next, if that is a whole
/// number above 1. Otherwise all frames are rendered, and the result is 1.
int GetWholeFrameStep(const Job& job);

/// With a step such as 1.5, the images depend on where a unit begins. Then the job's packets are counted
/// from its first frame, and this returns their size. Otherwise units can begin at any frame, and the
/// result is 1.
int GetFixedPacketSize(const Job& job);
/// Returns the packets with these frames, if packets are counted from `origin`.
FrameRange WidenToPackets(FrameRange frames, int origin, int64 packetSize);

/// Adds to `frames` those of `range` that units of the job must render together with them.
void InsertPackets(const Job& job, const FrameSet& range, FrameSet& frames);

/// Returns a new job that does all the work of `job` again.
std::shared_ptr<Job> CreateRepeatedJob(const Job& job);

/// Returns a new job that renders these frames of `job` again, into the same images. Returns null if
/// the job does not render any of them, or does not accept the range.
std::shared_ptr<Job> CreateRepeatedJob(const Job& job, FrameSet frames);

}
