#pragma once

#include <memory>
#include <span>

#include <zelk/uid.h>

namespace plonix::RepeatMerge {

using namespace zelk;

/// The output of a render or a merge, which is an input of a later merge.
struct PartialImage {
    UID engine;
    UID file; // the ID under which the engine shares it
    UID writtenBy = {}; // the unit of work, until it has ended
    int frameIndex = 0;
    int heldBy = 0; // the number of the merge that is using it, or 0
    uint64 order = 0; // ascends in the order in which images became available
    int failures = 0; // of merges that its engine has tried with it
};

/// The partial images of a job, by frame.
///
/// They lie in immutable chunks that copies share, because a long job can hold one for each frame.
/// Not thread-safe.
class PartialImages {
public:
    PartialImages() = default;
    explicit PartialImages(vector<PartialImage> images);

    /// The result is valid until this object changes.
    std::span<const PartialImage> OfFrame(int frameIndex) const;
    void ReplaceFrame(int frameIndex, const vector<PartialImage>& images);
    /// Returns all images, oldest first.
    vector<PartialImage> All() const;

private:
    using Chunk = vector<PartialImage>; // sorted by frame

    static constexpr int k_FramesPerChunk = 2048;

    vector<std::shared_ptr<const Chunk>> m_Chunks;
};

}
