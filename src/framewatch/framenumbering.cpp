#include "framenumbering.h"

#include <cmath>

#include <plonix/distributornames.h>
#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/sequencedistributor.h>

namespace plonix {
namespace {

/// A step such as 0.1 has no exact binary form, which must not add or move a file.
constexpr double k_RoundingError = 1e-6;

constexpr const char* k_RenumberingNames[] = {p_SequenceBy, p_RenumberStart, p_RenumberBy};

bool Renumbers(const Job& job)
{
    return std::ranges::any_of(k_RenumberingNames, [&](const char* name) {
        return !job.GetParameterString(name).Empty();
    });
}

bool FitsInt(double number)
{
    return number >= FrameSet::k_AllNumbers.first && number <= FrameSet::k_AllNumbers.last;
}

void SortByNumber(vector<ExpectedFrame>& frames)
{
    std::ranges::stable_sort(frames, {}, &ExpectedFrame::number);
    const auto repeated = std::ranges::unique(frames, {}, &ExpectedFrame::number);
    frames.erase(repeated.begin(), repeated.end());
}

}

FrameNumbering FrameNumbering::Of(const Job& job)
{
    FrameNumbering numbering;
    numbering.isRangeComplete = numbering.frames.InsertRanges(job.GetParameterString(p_Range));

    const String start = job.GetParameterString(p_RenumberStart);
    const double step = job.GetParameterString(p_SequenceBy).Float64();
    numbering.start = start.Empty() ? numbering.frames.head() : start.Int();
    numbering.increment = std::max(1, job.GetParameterString(p_RenumberBy).Int());
    numbering.packetSize = std::max(1, job.GetParameterString(p_PacketSize).Int());
    numbering.step = step > 0 ? step : 1;
    return numbering;
}

double FrameNumbering::NumberOf(int frame) const
{
    const double distance = int64{frame} - frames.head();
    return std::trunc(start + distance * increment / step);
}

ExpectedFrames FrameNumbering::List() const
{
    ExpectedFrames list{{}, isRangeComplete};
    // A packet never has gaps, because renderers are given its first and its last frame.
    for (const FrameRange& run : frames.Runs()) {
        for (int64 first = run.first; first <= run.last; first += packetSize) {
            const int64 end = std::min<int64>(first + packetSize, int64{run.last} + 1);
            const double number = NumberOf(static_cast<int>(first));
            const double count = std::ceil((end - first) / step - k_RoundingError);
            for (double i = 0; i < count; ++i) {
                const double file = number + i * increment;
                if (list.frames.size() == k_MaxFiles || !FitsInt(file)) {
                    SortByNumber(list.frames);
                    list.isComplete = false;
                    return list;
                }
                const double scene = first + std::floor(i * step + k_RoundingError);
                list.frames.push_back({static_cast<int>(file), static_cast<int>(scene)});
            }
        }
    }
    SortByNumber(list.frames);
    return list;
}

ExpectedFrames FrameNumbering::ListNumbers(const FrameSet& numbers) const
{
    const bool isOneToOne = step == 1 && increment == 1;
    const vector<ExpectedFrame> own = isOneToOne ? vector<ExpectedFrame>() : List().frames;
    const auto sceneFrame = [&](int number) -> std::optional<int> {
        if (isOneToOne) {
            // Also for files outside the job's range, which it can render as well.
            const double frame = 0.0 + number - start + frames.head();
            return FitsInt(frame) ? std::optional(static_cast<int>(frame)) : std::nullopt;
        }
        const auto found = std::ranges::lower_bound(own, number, {}, &ExpectedFrame::number);
        return found != own.end() && found->number == number ? found->scene : std::nullopt;
    };

    ExpectedFrames list;
    for (const FrameRange& run : numbers.Runs()) {
        for (int64 number = run.first; number <= run.last; ++number) {
            if (list.frames.size() == k_MaxFiles) {
                list.isComplete = false;
                return list;
            }
            list.frames.push_back({static_cast<int>(number), sceneFrame(static_cast<int>(number))});
        }
    }
    return list;
}

ExpectedFrames ListExpectedFrames(const Job& job)
{
    const FrameNumbering numbering = FrameNumbering::Of(job);
    const String custom = job.GetParameterString(p_CustomRange);
    if (custom.Empty())
        return numbering.List();

    FrameSet numbers;
    const bool isComplete = numbers.InsertRanges(custom);
    ExpectedFrames list = numbering.ListNumbers(numbers);
    list.isComplete &= isComplete;
    return list;
}

std::shared_ptr<Job> CreateRepeatedJob(const Job& job, const FrameSet& frames)
{
    const std::shared_ptr<Job> repeated = JobFactory::CreateJob(job.Type());
    repeated->Copy(job, /*withDistributor=*/false);
    repeated->SetID(UID(/*generate=*/true));
    repeated->SetStatus(JobStatus::Pending);
    if (!repeated->SetParameter(p_Range, SequenceDistributor::CalculateRange(frames)))
        return nullptr;

    if (Renumbers(job)) {
        const double number = FrameNumbering::Of(job).NumberOf(frames.head());
        repeated->SetParameter(p_RenumberStart, String().AppendSigned(static_cast<int64>(number)));
    }
    return repeated;
}

void UnfinishedFrames::Add(const Job& job)
{
    if (job.IsFinished())
        return;

    // Units of other kinds have no frames of their own, and may write any file.
    const auto* sequence = dynamic_cast<const SequenceDistributor*>(&job.GetDistributor());
    if (!sequence) {
        m_All = true;
        return;
    }
    const Progress progress = sequence->Frames(job);
    m_Frames.insert(progress.pending);
    m_Frames.insert(progress.inProgress);
    m_All |= m_Frames.has(SequenceDistributor::k_WholeSequence);
}

}
