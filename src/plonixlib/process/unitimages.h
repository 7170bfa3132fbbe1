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
/// Images whose names differ only in one number form a sequence, so a name with several numbers
/// belongs to several sequences. If the unit has the frames 10 and 11, "sh0010.011.exr" could be
/// frame 10 of "sh%04d.011.exr" or frame 11 of "sh0010.%03d.exr". Such sequences are rivals.
///
/// The place of a number is how many characters follow it: 6 for the "0001" in "a.0001.2.exr", and 4
/// for the "2". It is counted from the end because the beginning can change with the frame, as from
/// "hall.0999.exr" to "kitchen.1000.exr".
///
/// Not thread-safe.
class UnitImages {
public:
    /// `images` are those that the unit has reported, and `frames` the numbers that they should have.
    UnitImages(const vector<Path>& images, FrameSet frames);
    UnitImages(const UnitImages&) = delete;
    UnitImages& operator=(const UnitImages&) = delete;

    /// Returns the patterns whose digits are certain to be the frame's number: each frame has such an
    /// image, the numbers just beyond have none, and no other digits of these names fit as well.
    vector<FramePattern> FindPatterns() const;
    /// Returns the pattern of a sequence that is certain to lack images, because some frames have one and
    /// others none at all.
    ///
    /// A single image is enough to tell if its pattern is among those that were learned from other units.
    std::optional<FramePattern> FindBrokenSequence(const vector<FramePattern>& learned) const;

private:
    struct Sequence {
        FramePattern pattern;
        int numberLength; // of the shortest number
        int place;
        bool followsLetter; // as the number in "cam1" does
        /// The frames whose number is in this place in an image of any sequence.
        const std::set<int>& framesInPlace;
        std::set<int> numbers = {};
        std::set<const Sequence*> rivals = {};
    };

    /// Returns each number in the image's name, with the pattern of its sequence.
    vector<FramePattern::Match> FindNumbers(const Path& image) const;
    /// Returns the sequence of such names, which is new if this is the first one.
    Sequence& SequenceOf(const FramePattern::Match& match);
    /// Returns whether the image has the number of a frame.
    bool AddToSequences(const Path& image);

    bool HasAllFrames(const Sequence& sequence) const;
    /// True if each frame has an image with its number in this sequence's place. The sequence itself
    /// can lack some, if the names of these begin differently.
    bool PlaceHasAllFrames(const Sequence& sequence) const;
    /// True if the numbers of `rival` are more likely the frame's, because they are not shorter, and
    /// stand later or follow no letter. In "cam1.0001.exr", "1.0001.exr" and "sh0001_0001.exr" these are
    /// the last ones, but in "comp_v0001.2.exr" and "0001.2.exr" neither.
    static bool IsLessLikelyThan(const Sequence& sequence, const Sequence& rival);
    /// True if they are also longer. Otherwise they can be a version, as in "sh0001_0001.exr" to
    /// "sh0003_0001.exr".
    static bool IsSupersededBy(const Sequence& sequence, const Sequence& rival)
    {
        return rival.numberLength > sequence.numberLength && IsLessLikelyThan(sequence, rival);
    }
    /// True if all frames are in this sequence's place, and in those of the rivals that supersede it.
    bool ShowsAllFrames(const Sequence& sequence) const;
    /// True if there is a number just beyond those of the frames. The digits are then something else,
    /// or the scene numbers its images itself.
    bool GoesBeyond(const Sequence& sequence) const;
    bool Fits(const Sequence& sequence) const
    {
        return ShowsAllFrames(sequence) && !GoesBeyond(sequence);
    }
    /// True if a frame that this sequence lacks has an image with another name, such as that of the next
    /// camera.
    bool ContinuesElsewhere(const Sequence& sequence) const;
    /// True if it has two frames that follow each other.
    bool HasNeighbours(const Sequence& sequence) const;
    /// True if a sequence has the numbers of frames, and shows all frames.
    bool HasCompleteSequence() const;
    bool IsBroken(const Sequence& sequence, const vector<FramePattern>& learned) const;

    const FrameSet m_Frames;
    bool m_HasNumberedMovie = false; // with the number of a frame
    size_t m_ImagesWithoutFrame = 0; // such as "thumb.jpg"
    std::map<int, std::set<int>> m_FramesByPlace;
    /// By their patterns without padding, since a sequence can reach numbers that need none.
    std::map<String, Sequence> m_Sequences;
};

}
