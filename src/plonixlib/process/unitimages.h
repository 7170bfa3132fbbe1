#pragma once

#include <map>
#include <set>

#include <plonix/framepattern.h>

namespace plonix {

/// Numbers in the names of movies are not those of frames, because a unit writes all into one file.
bool IsMovie(const Path& file);

/// Decides which digits in the names of a unit's images are the numbers of its frames, and whether
/// the unit has written all of them.
///
/// Not thread-safe.
class UnitImages {
public:
    enum class EarlierImages { Unknown, HaveFrames };

    /// `images` are those that the unit has reported, and `numbers` those that its frames should have.
    UnitImages(const vector<Path>& images, FrameSet numbers);
    UnitImages(const UnitImages&) = delete;
    UnitImages& operator=(const UnitImages&) = delete;

    bool Empty() const { return m_Images.empty(); }
    /// True if an image has this pattern and the number of a frame.
    bool HasAny(const FramePattern& pattern) const;

    /// Returns this pattern, and those of images that only other frames have. Once the camera has
    /// changed from "hall" to "bath", for example, "hall.%04d.exr" is followed by "bath.%04d.exr".
    vector<FramePattern> WithContinuations(const FramePattern& pattern) const;

    /// Returns the patterns whose digits are certain to be the frame's number: each frame has such an
    /// image, the numbers just beyond have none, and no other digits of these names fit as well.
    vector<FramePattern> FindPatterns() const;
    /// True if images have the numbers of frames, but not of all frames.
    bool IsIncomplete() const;
    /// Returns the pattern of a sequence that is certain to lack images. Empty if any is complete.
    ///
    /// If earlier units have numbered their images by frame, fewer images are enough to tell.
    std::optional<FramePattern> FindBrokenSequence(EarlierImages earlier) const;

private:
    /// Images whose names differ only in the same digits.
    struct Sequence {
        FramePattern pattern;
        int numberLength; // of the shortest number
        int restLength; // of the names after the number
        bool followsLetter;
        /// The frames that have an image whose number stands in the same place.
        const std::set<int>& framesHere;
        std::set<int> numbers = {};
        /// Other sequences that have one of these images, by the number of another frame.
        std::set<const Sequence*> rivals = {};
    };

    /// Returns the numbers in the image's name, each with the pattern of its sequence.
    vector<FramePattern::Match> FindNumbers(const Path& image) const;
    void AddToSequences(const Path& image);
    /// True if each frame has an image whose number stands in this place. The names can begin
    /// differently, as after a change of the camera.
    bool HasAllFrames(const Sequence& sequence) const;
    /// True if `rival` has longer numbers, which are more likely the frame's. In "cam1.0001.exr" and in
    /// "1.0001.exr", "0001" supersedes "1", but in "comp_v0001.2.exr" and "0001.2.exr" not "2".
    static bool IsSupersededBy(const Sequence& sequence, const Sequence& rival);
    bool IsComplete(const Sequence& sequence) const;
    /// True if there is a number just beyond those of the frames. The digits are then something else,
    /// or the scene numbers its images itself.
    bool GoesBeyond(const Sequence& sequence) const;
    bool Fits(const Sequence& sequence) const
    {
        return IsComplete(sequence) && !GoesBeyond(sequence);
    }
    /// True if a frame that this sequence lacks has an image with another name, such as that of the next
    /// camera.
    bool ContinuesElsewhere(const Sequence& sequence) const;
    /// True if it has two frames that follow each other.
    bool HasNeighbours(const Sequence& sequence) const;
    bool IsBroken(const Sequence& sequence, EarlierImages earlier) const;

    const FrameSet m_Numbers;
    const std::set<String> m_Images;
    /// The frames that have an image, by the length of its name after the frame's number.
    std::map<int, std::set<int>> m_FramesByRest;
    /// By their patterns without padding, since a sequence can reach numbers that need none.
    std::map<String, Sequence> m_Sequences;
};

}
