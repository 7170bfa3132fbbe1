#pragma once

#include <functional>
#include <optional>

#include <plonix/progress.h>
#include <plonix/repeatmergedistributor.h>
#include <plonix/retryorder.h>

#include "distributors/partialimages.h"

namespace plonix::RepeatMerge {

inline constexpr WorkType k_StepTypes[] = {WorkType::Render, WorkType::Merge};

/// One render or merge of a frame.
struct Step {
    WorkType type = WorkType::Render;
    int frame = 0;
    int number = 0; // from 1
    PartialImage left = {}; // the inputs of a merge
    PartialImage right = {};
};

/// The values of a job's "Mode".
enum class FrameOrder { FrameByFrame = 0, PassByPass = 1 };

/// What becomes of the image of a unit that ends.
enum class ImageUse { Discard, Merge };

/// What an engine that holds partial images can do for their job.
enum class Holder { Offline, CannotMerge, CanMerge };
using HolderQuery = std::function<Holder(const UID& engine)>;

/// The renders and merges of a job, and the partial images that they have produced.
///
/// A value type whose copies share their storage. Not thread-safe.
class Plan {
public:
    static constexpr size_t k_MaxFrames = 1 << 20;

    /// Logs a warning, and holds no steps, if the plan would be too large.
    Plan(const String& range, unsigned int repeat);

    bool IsFor(const String& range, unsigned int repeat) const;
    /// Returns a plan for the edited job with the progress made so far. Frames that have a step in
    /// progress stay in the plan, and the repeat count is fixed once a step has begun.
    Plan Edited(const String& range, unsigned int repeat) const;

    int Repeat() const { return m_Repeat; }
    bool HasBegun() const { return m_Renders.HasBegun(); }
    bool IsTooLarge() const { return m_TooLarge; }
    bool IsDone() const { return !m_TooLarge && m_Renders.IsDone() && m_Merges.IsDone(); }
    unsigned int TotalUnits() const { return m_Renders.Total() + m_Merges.Total(); }
    unsigned int FinishedUnits() const
    {
        return m_Renders.finished.size() + m_Merges.finished.size();
    }

    /// Returns the step that the engine should do next. An image whose holder is offline is waited for.
    std::optional<Step> Next(const UID& engine, const HolderQuery& holderOf) const;
    /// Does the same for a job that gets no more renders. The last merge of a frame always has the
    /// highest number, by which engines know it. A frame with a single image gets a merge without a
    /// right input.
    ///
    /// An engine without an image of the frame gets a merge only if no holder can do it.
    std::optional<Step> NextWithoutRenders(const UID& engine, const HolderQuery& holderOf) const;
    /// Returns false if NextWithoutRenders has nothing for any engine.
    bool HasUnmergedImages() const;
    FrameSet FramesWithoutImage() const;
    /// Returns false, and changes nothing, unless the step is pending and its inputs are available.
    bool Start(const Step& step);
    /// Chooses the frame of the next render, after one of `frame` was handed out.
    void MoveOnFrom(int frame, FrameOrder order);
    /// Chooses another frame for the next render if too many units have failed in a row.
    void ChooseFrame(const RetryOrder& retries);
    void RestartFrameOrder() { m_ActiveFrame = 0; }
    /// Forgets the failures of the renders, and begins again with the lowest frame if there were any.
    void RestoreFrameOrder();
    /// After its second failure, a step comes after all others, a merge only for the engine that has
    /// tried it: another one that holds an image may succeed. The renders of a still get a third try,
    /// because a job whose units all fail has to wait longer and longer.
    void Requeue(const Step& step, bool failed);
    /// Finishing a step again changes nothing.
    void Finish(const Step& step);
    /// Adds the image that a running unit of work has written. It is merged after EndUnit: otherwise
    /// a unit that is reported again after a restart could bring back an image that was merged.
    void AddImage(int frame, const UID& engine, const UID& file, const UID& unit);
    void EndUnit(int frame, const UID& unit, ImageUse use);
    /// Removes the available images of the engines for which `isGone` returns true. Returns false if
    /// there are none.
    bool RemoveImagesOf(const std::function<bool(const UID& engine)>& isGone);

    String Report() const;
    /// The body of the status block. Steps in progress are written as pending.
    void Write(OutStream& out) const;
    void Read(InStream& in);
    void FinishAll();

private:
    /// The frames, and the job values that they came from.
    struct Source {
        String range;
        unsigned int repeat;
        vector<int> frames; // ascending
    };

    struct Renders : Progress {
        /// Returns the pending renders that are not deferred.
        FrameSet Preferred() const;

        FrameSet failedOnce;
        FrameSet failedTwice; // only those of a still
        FrameSet deferred; // because they have failed again
    };

    Plan(const String& range, unsigned int repeat, const FrameSet& extraFrames, unsigned int count);

    std::optional<int> IndexOf(int frame) const;
    int StepsPerFrame(WorkType type) const { return m_Repeat - (type == WorkType::Merge); }
    Progress& ProgressOf(WorkType type) { return type == WorkType::Merge ? m_Merges : m_Renders; }
    const Progress& ProgressOf(WorkType type) const
    {
        return type == WorkType::Merge ? m_Merges : m_Renders;
    }
    /// The positions in a `Progress` of the steps of one frame.
    FrameRange Positions(WorkType type, int frameIndex) const;
    std::optional<int> PositionOf(const Step& step) const;
    /// Convert between the positions in a `Progress` and the step numbers of one frame.
    vector<FrameRange> NumbersIn(const FrameSet& positions, WorkType type, int frameIndex) const;
    void AppendPositions(vector<FrameRange>& positions, WorkType type, int frame,
                         const vector<FrameRange>& numbers) const;
    FrameSet Translate(const FrameSet& positions, WorkType type, const Plan& target) const;

    bool IsDeferred(const PartialImage& left) const { return left.failures >= m_MergeTries; }
    /// Returns the pending renders that come before the others.
    FrameSet NextRenders() const;
    std::optional<Step> NextRender() const;
    std::optional<Step> NextMerge(const UID& engine, const HolderQuery& holderOf) const;
    std::optional<Step> MergeOfFrame(int frameIndex, const UID& engine,
                                     const HolderQuery& holderOf) const;
    std::optional<Step> ClosingMergeOfFrame(int frameIndex, const UID& engine,
                                            const HolderQuery& holderOf) const;
    /// Returns the position of the step that writes a frame's final image.
    int LastPosition(int frameIndex) const;
    vector<PartialImage> ImagesOf(int frameIndex) const;
    int CountAvailable(int frameIndex) const;
    void ReleaseImages(const Step& merge, bool failed);
    void SetImages(int frameIndex, const vector<PartialImage>& images);
    void SetAllImages(vector<PartialImage> images);
    int ActiveFrameNumber() const;
    String FinishedNumbers(WorkType type, int frameIndex) const;

    std::shared_ptr<const Source> m_Source;
    int m_Repeat = 1;
    bool m_TooLarge = false;
    Renders m_Renders;
    Progress m_Merges;
    int m_MergeTries = 2; // that an engine makes with an image before it prefers renders
    PartialImages m_Images;
    // Indexes of the frames that have an available image, and of those that have two.
    FrameSet m_WithImages;
    FrameSet m_Mergeable;
    uint64 m_NextOrder = 0;
    int m_ActiveFrame = 0; // an index
};

}
