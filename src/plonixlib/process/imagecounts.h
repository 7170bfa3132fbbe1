#pragma once

#include <map>
#include <optional>

#include <plonix/progress.h>

namespace plonix {

/// Compares how many images the units of a job have named, because a renderer can exit with 0 although
/// it has not written all of them.
///
/// One of the units with too few is rendered again. If it has more images then, the others lack some, too.
/// If not, the scene asks for no more, and nothing is compared any longer.
///
/// Not thread-safe.
class ImageCounts {
public:
    struct Decision {
        FrameSet repeat = {}; ///< Frames that must be rendered again.
        FrameSet doubtful = {}; ///< Frames whose images somebody should look at.
    };

    /// Adds a unit that has completed, but is still in progress in `job`.
    Decision Add(const FrameSet& frames, size_t images, const Progress& job);

private:
    struct Size {
        size_t frames;
        size_t images;
        auto operator<=>(const Size&) const = default;
    };
    /// The frames of all units of a size.
    using Units = std::map<Size, FrameSet>;

    struct Repeat {
        FrameSet frames;
        size_t images; // that they had before
        bool isSecond = false;
    };

    Decision Decide(const FrameSet& frames, size_t images, const Progress& job);
    /// Returns the units of which others have more.
    Units FindTooFew() const;
    Decision RepeatOne();
    /// Repeats all of them, unless there are too many.
    Decision RepeatOthers(size_t finishedFrames);

    Units m_Finished;
    std::optional<Repeat> m_Repeat; // has not completed yet
    bool m_HasEnded = false;
};

}
