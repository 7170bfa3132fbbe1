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

    /// Returns a run of consecutive members of `available`, which must not be empty.
    FrameRange Choose(const FrameSet& available) const;
};

}
