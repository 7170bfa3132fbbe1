#include <plonix/framenumbering.h>

#include <cmath>

#include <plonix/distributornames.h>
#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/sequencedistributor.h>

namespace plonix {
namespace {

/// The renderer receives the value in the same way.
String ExpandedValue(const Job& job, const char* name)
{
    const String value = job.GetParameterString(name);
    return value.Contains("$(") ? job.FormatStringWithParameters(value) : value;
}

int FirstFrameOf(const Job& job)
{
    if (const auto* sequence = dynamic_cast<const SequenceDistributor*>(&job.GetDistributor()))
        return sequence->FirstFrame(job);

    FrameSet frames;
    frames.InsertRanges(job.GetParameterString(p_Range));
    return frames.head();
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

int GetWholeFrameStep(const Job& job)
{
    for (const char* name : {p_SequenceBy, p_NthFrame}) {
        const double step = ExpandedValue(job, name).Float64();
        if (step > 1 && step <= FrameSet::k_AllNumbers.last && step == std::floor(step))
            return static_cast<int>(step);
    }
    return 1;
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

    const std::shared_ptr<Job> repeated = CreateNewJobLike(job);
    if (!repeated->SetParameter(p_Range, frames.as_string()))
        return nullptr;

    job.GetDistributor().KeepImageNumbers(job, *repeated);
    return repeated;
}

}
