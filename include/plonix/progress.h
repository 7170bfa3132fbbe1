#pragma once

#include <plonix/frameset.h>

namespace plonix {

/// Numbered pieces of work, such as frames or slices, by their state. The three sets are disjoint.
///
/// A value type that is cheap to copy. Not thread-safe.
struct Progress {
    FrameSet pending;
    FrameSet inProgress;
    FrameSet finished;

    /// Returns false, and changes nothing, unless all the numbers are pending.
    bool Start(const FrameSet& numbers);
    /// Ignores numbers that are neither pending nor in progress.
    void Finish(const FrameSet& numbers);
    void Finish(FrameRange range);
    /// Makes the numbers that are in progress pending again, and returns them.
    FrameSet Requeue(FrameRange range);

    bool HasBegun() const { return !inProgress.empty() || !finished.empty(); }
    /// The numbers that are pending or in progress.
    FrameSet Unfinished() const;
    bool IsDone() const { return pending.empty() && inProgress.empty(); }
    size_t Total() const { return pending.size() + inProgress.size() + finished.size(); }
};

}
