#include <plonix/progress.h>

namespace plonix {

bool Progress::Start(const FrameSet& numbers)
{
    FrameSet rest = pending;
    if (numbers.empty() || rest.erase(numbers) != numbers.size())
        return false;

    pending = rest;
    inProgress.insert(numbers);
    return true;
}

void Progress::Finish(const FrameSet& numbers)
{
    for (FrameSet* source : {&inProgress, &pending}) {
        FrameSet moved = numbers;
        moved.intersect(*source);
        source->erase(moved);
        finished.insert(moved);
    }
}

void Progress::Finish(FrameRange range)
{
    // The range comes from a message and may be far wider than the job.
    Finish(FrameSet(inProgress.Runs(range)));
    Finish(FrameSet(pending.Runs(range)));
}

FrameSet Progress::Requeue(FrameRange range)
{
    const FrameSet numbers(inProgress.Runs(range));
    inProgress.erase(numbers);
    pending.insert(numbers);
    return numbers;
}

FrameSet Progress::Unfinished() const
{
    FrameSet numbers = pending;
    numbers.insert(inProgress);
    return numbers;
}

}
