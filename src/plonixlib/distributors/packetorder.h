#pragma once

#include <plonix/sequencedistributor.h>

namespace plonix {

/// What decides which frames of a sequence go out next.
struct PacketOrder {
    SequenceDistributor::Mode mode;
    int packetSize; // the job's setting; at least 1
    int frameLimit; // the most frames for this engine; at least 1
    int64 popCount;
    uint64 rangeCount;
    int step = 1; // from one member of `available` to the next, if they are consecutive
    RetryOrder retries = {};
    FrameSet failedOnce = {};

    /// Returns a run of consecutive members of `available`, which must not be empty. It has more
    /// than one only if they lie within the limit.
    FrameRange Choose(const FrameSet& available) const;

private:
    FrameRange ChooseRetry(const FrameSet& available, size_t packet) const;
    FrameRange RunUpFrom(const FrameSet& frames, size_t position) const;
    FrameRange RunDownFromTail(const FrameSet& frames) const;
};

}
