#include "expectedframes.h"

#include <cmath>

#include <plonix/distributornames.h>
#include <plonix/job.h>
#include <plonix/sequencedistributor.h>

namespace plonix {
namespace {

/// Returns the images that the user has chosen by their numbers.
ExpectedFrames ListNumbers(const Job& job, const FrameNumbering& numbering, const FrameSet& numbers)
{
    const bool isOneToOne = numbering.step == 1 && numbering.increment == 1;
    const vector<ExpectedFrame> own =
        isOneToOne ? vector<ExpectedFrame>() : ListOwnFrames(job).frames;
    const auto sceneFrame = [&](int number) -> std::optional<int> {
        if (isOneToOne) {
            // Also for files outside the job's range, which it can render as well.
            const double frame = 0.0 + number - numbering.start + numbering.firstFrame;
            return IsFrameNumber(frame) ? std::optional(static_cast<int>(frame)) : std::nullopt;
        }
        const auto found = std::ranges::lower_bound(own, number, {}, &ExpectedFrame::number);
        return found != own.end() && found->number == number ? found->scene : std::nullopt;
    };

    ExpectedFrames list;
    for (const FrameRange& run : numbers.Runs()) {
        for (int64 number = run.first; number <= run.last; ++number) {
            if (list.frames.size() == k_MaxExpectedFrames) {
                list.isComplete = false;
                return list;
            }
            list.frames.push_back({static_cast<int>(number), sceneFrame(static_cast<int>(number))});
        }
    }
    return list;
}

}

ExpectedFrames ListExpectedFrames(const Job& job)
{
    const FrameNumbering numbering = FrameNumbering::Of(job);
    const String custom = job.GetParameterString(p_CustomRange);
    if (custom.Empty())
        return ListOwnFrames(job);

    FrameSet numbers;
    const bool isComplete = numbers.InsertRanges(custom);
    ExpectedFrames list = ListNumbers(job, numbering, numbers);
    list.isComplete &= isComplete;
    return list;
}

void UnfinishedFiles::Add(const Job& job)
{
    if (job.IsFinished())
        return;

    // Units of other kinds have no frames of their own, and may write any file.
    const SequenceDistributor* sequence = AsSequence(job);
    if (!sequence) {
        m_All = true;
        return;
    }
    const FrameSet frames = sequence->Frames(job).Unfinished();
    m_All |= frames.has(SequenceDistributor::k_WholeSequence);

    const FrameNumbering numbering = FrameNumbering::Of(job);
    if (!numbering.renumbers) {
        m_Numbers.insert(frames);
        return;
    }
    vector<FrameRange> numbers;
    for (const int frame : frames) {
        const double first = numbering.NumberOf(frame);
        // With a fractional step, a frame has several files.
        const bool isWhole = numbering.step == std::floor(numbering.step);
        const double last = isWhole ? first : numbering.NumberOf(int64{frame} + 1);
        if (IsFrameNumber(first) && IsFrameNumber(last)) {
            const auto [low, high] = std::minmax({static_cast<int>(first), static_cast<int>(last)});
            numbers.push_back({low, high});
        }
    }
    m_Numbers.insert(FrameSet(std::move(numbers)));
}

void UnfinishedFiles::AddUnit(const Job& unit)
{
    // Units of other kinds have no frames of their own, and may write any file.
    m_All |= unit.Get(p_SubRange).Empty();
    m_Numbers.insert(ListOwnFrames(unit).Numbers());
}

}
