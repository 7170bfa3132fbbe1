#pragma once

#include <map>
#include <optional>

#include <plonix/progress.h>

namespace zelk {
class InStream;
class OutStream;
}

namespace plonix {

/// Finds units that have probably omitted images, although their renderers have exited with 0.
///
/// Units usually differ because the scene asks for it. So only one of those in doubt is rendered again, and
/// the others only if it has more images then. This repeats no frame twice.
///
/// Not thread-safe.
class ImageCounts {
public:
    /// Adds a unit that has ended, but is still in progress in `job`. It has no `images` if somebody has
    /// given it up. Returns the frames that must be rendered again.
    FrameSet Add(const FrameSet& frames, std::optional<size_t> images, const Progress& job);

    /// Counts a failure of a unit that is only rendered again to compare it. Returns true if its earlier
    /// images have to do, because it keeps failing: somebody may have deleted what it reads.
    bool GiveUpRepeat(const FrameSet& frames);

    void Write(OutStream& out) const;
    /// With `onlyLacking`, reads what earlier versions store: the frames of units without images.
    void Read(InStream& in, bool onlyLacking);

private:
    struct Size {
        uint64 frames = 1;
        uint64 images = 0;
        auto operator<=>(const Size&) const = default;

        bool IsLacking() const { return images < frames; }
        bool HasMoreForEachFrame(const Size& other) const;
        /// False if this has only fewer of the images that each unit writes once, such as a thumbnail.
        bool HasFewerThan(const Size& other) const;
    };
    /// The frames of all units of a size.
    using Units = std::map<Size, FrameSet>;

    struct Repeat {
        int firstFrame = 0;
        Size before;
        int failures = 0;
    };

    /// Returns units that have not been settled yet. Until the job ends, nobody knows what most units have,
    /// so these only have fewer images than frames, although others have enough.
    Units FindDoubtful(bool jobEnds) const;
    /// Returns the frames of units without images that are still in doubt.
    FrameSet GetLacking() const;

    Units m_Finished;
    FrameSet m_Settled; // accepted or rendered again
    std::optional<Repeat> m_Repeat; // has not ended yet
};

}
