#include <plonix/framenumbering.h>

#include <cmath>

#include <plonix/distributornames.h>
#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/sequencedistributor.h>

namespace plonix {
namespace {

/// A step such as 0.1 has no exact binary form, which must not add or move a file.
constexpr double k_RoundingError = 1e-6;

void SortByNumber(vector<ExpectedFrame>& frames)
{
    std::ranges::stable_sort(frames, {}, &ExpectedFrame::number);
    const auto repeated = std::ranges::unique(frames, {}, &ExpectedFrame::number);
    frames.erase(repeated.begin(), repeated.end());
}

/// The renderer receives the value in the same way.
String ExpandedValue(const Job& job, const char* name)
{
    const String value = job.GetParameterString(name);
    return value.Contains("$(") ? job.FormatStringWithParameters(value) : value;
}

int FirstFrameOf(const Job& job)
{
    // The distributor has adjusted the numbers of a unit to its own first frame.
    if (const String subRange = job.Get(p_SubRange); !subRange.Empty())
        return FrameRange::Parse(subRange).first;
    if (const SequenceDistributor* sequence = AsSequence(job))
        return sequence->FirstFrame(job);

    return FrameSet::Parse(job.GetParameterString(p_Range)).head();
}

std::shared_ptr<Job> CreateNewJobLike(const Job& job)
{
    const std::shared_ptr<Job> copy = SDuplicateJob(job, /*copyDistributor=*/false);
    copy->SetID(UID(/*generate=*/true));
    copy->SetCreated(Time::CurrentTime());
    copy->SetStatus(JobStatus::Pending);
    return copy;
}

}

FrameNumbering FrameNumbering::Of(const Job& job)
{
    const String start = ExpandedValue(job, p_RenumberStart);
    const String increment = ExpandedValue(job, p_RenumberBy);
    const String step = ExpandedValue(job, p_SequenceBy);

    FrameNumbering numbering;
    numbering.firstFrame = FirstFrameOf(job);
    numbering.start = start.Empty() ? numbering.firstFrame : start.Int();
    numbering.renumbers = !(start.Empty() && increment.Empty() && step.Empty());
    if (!numbering.renumbers) {
        numbering.step = numbering.increment = GetWholeFrameStep(job);
        return numbering;
    }
    if (const double value = increment.Float64(); value != 0)
        numbering.increment = value;
    if (const double value = step.Float64(); value > 0)
        numbering.step = value;
    return numbering;
}

double FrameNumbering::NumberOf(int64 frame) const
{
    // Exact for whole steps, because the product is a multiple of the step.
    const double distance = frame - firstFrame;
    return std::trunc(start + distance * increment / step);
}

FrameSet ExpectedFrames::Numbers() const
{
    vector<FrameRange> numbers;
    for (const ExpectedFrame& frame : frames)
        numbers.push_back({frame.number, frame.number});
    return FrameSet(std::move(numbers));
}

bool IsFrameNumber(double number)
{
    return number >= FrameSet::k_AllNumbers.first && number <= FrameSet::k_AllNumbers.last;
}

ExpectedFrames ListOwnFrames(const Job& job)
{
    const FrameNumbering numbering = FrameNumbering::Of(job);
    const String subRange = job.Get(p_SubRange);
    const bool isUnit = !subRange.Empty();

    ExpectedFrames list;
    FrameSet frames;
    list.isComplete = frames.InsertRanges(isUnit ? subRange : job.GetParameterString(p_Range));
    const int wholeStep = GetWholeFrameStep(job);
    frames.KeepSteps(numbering.firstFrame, wholeStep);

    // With a fractional step, the images are counted anew in each packet, and packets have no gaps.
    const double step = wholeStep > 1 ? 1 : numbering.step;
    const int64 packetSize = wholeStep > 1 ? 1
        : isUnit                           ? FrameRange{frames.head(), frames.tail()}.Size()
                 : std::max(1, job.GetParameterString(p_PacketSize).Int());
    for (const FrameRange& run : frames.Runs()) {
        int64 begin = WidenToPackets(run, numbering.firstFrame, packetSize).first;
        for (; begin <= run.last; begin += packetSize) {
            const int64 first = std::max<int64>(begin, run.first);
            const int64 end = std::min<int64>(begin + packetSize, int64{run.last} + 1);
            const double number = numbering.NumberOf(first);
            const double count = std::ceil((end - first) / step - k_RoundingError);
            for (double i = 0; i < count; ++i) {
                const double file = std::trunc(number + i * numbering.increment);
                if (list.frames.size() == k_MaxExpectedFrames || !IsFrameNumber(file)) {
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

int GetWholeFrameStep(const Job& job)
{
    for (const char* name : {p_SequenceBy, p_NthFrame}) {
        const double step = ExpandedValue(job, name).Float64();
        if (step > 1 && step <= FrameSet::k_AllNumbers.last && step == std::floor(step))
            return static_cast<int>(step);
    }
    return 1;
}

int GetFixedPacketSize(const Job& job)
{
    const double step = ExpandedValue(job, p_SequenceBy).Float64();
    const double ratio = std::max(step, 1 / step);
    if (!(step > 0) || std::abs(ratio - std::round(ratio)) < k_RoundingError)
        return 1;
    return std::max(1, job.GetParameterString(p_PacketSize).Int());
}

FrameRange WidenToPackets(FrameRange frames, int origin, int64 packetSize)
{
    const auto startOfPacket = [&](int64 frame) {
        const int64 offset = (frame - origin) % packetSize;
        return frame - (offset < 0 ? offset + packetSize : offset);
    };
    const int64 first = startOfPacket(frames.first);
    const int64 last = startOfPacket(frames.last) + packetSize - 1;
    return {static_cast<int>(std::max<int64>(first, FrameSet::k_AllNumbers.first)),
            static_cast<int>(std::min<int64>(last, FrameSet::k_AllNumbers.last))};
}

void InsertPackets(const Job& job, const FrameSet& range, FrameSet& frames)
{
    const int packetSize = frames.empty() ? 1 : GetFixedPacketSize(job);
    if (packetSize == 1)
        return;

    const int firstFrame = FirstFrameOf(job);
    vector<FrameRange> packets;
    for (const FrameRange& run : frames.Runs()) {
        if (!packets.empty() && run.last <= packets.back().last)
            continue; // the latest packet contains it
        std::ranges::copy(range.Runs(WidenToPackets(run, firstFrame, packetSize)),
                          std::back_inserter(packets));
    }
    frames.insert(FrameSet(std::move(packets)));
}

std::shared_ptr<Job> CreateRepeatedJob(const Job& job)
{
    const std::shared_ptr<Job> repeated = CreateNewJobLike(job);
    job.GetDistributor().KeepImageNumbers(job, *repeated);
    return repeated;
}

std::shared_ptr<Job> CreateRepeatedJob(const Job& job, FrameSet frames)
{
    frames.KeepSteps(FirstFrameOf(job), GetWholeFrameStep(job));
    if (frames.empty())
        return nullptr;
    InsertPackets(job, FrameSet::Parse(job.GetParameterString(p_Range)), frames);

    const std::shared_ptr<Job> repeated = CreateNewJobLike(job);
    if (!repeated->SetParameter(p_Range, frames.as_string()))
        return nullptr;

    job.GetDistributor().KeepImageNumbers(job, *repeated);
    return repeated;
}

}
