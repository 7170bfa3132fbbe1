#include "store/trystatistics.h"

#include <plonix/frameset.h>
#include <plonix/jobhistory.h>
#include <plonix/jobstatus.h>

namespace plonix {
namespace {

/// The frames of a packet, which its name consists of. Empty for the units of other jobs, such as
/// "Everywhere on render-50".
FrameRange FramesOf(const String& unitName)
{
    return unitName.ContainsOneNotOf("-0123456789") ? FrameRange{0, -1}
                                                    : FrameRange::Parse(unitName);
}

bool Overlap(const FrameRange& a, const FrameRange& b)
{
    return std::max(a.first, b.first) <= std::min(a.last, b.last);
}

void AddRunTime(TryStatistics& tries, const String& unitName, int status, Time runTime)
{
    if (status == JobStatus::Complete) {
        tries.longest = std::max(tries.longest, runTime);
        tries.mostFrames = std::max(tries.mostFrames, FramesOf(unitName).Size());
    } else if (status == JobStatus::TimedOut) {
        Time& longestStopped = tries.timedOut[unitName];
        longestStopped = std::max(longestStopped, runTime);
    }
}

}

TryStatistics::TryStatistics(const JobHistory& history)
{
    for (const auto& [name, unit] : history) {
        for (const WorkRun& run : unit)
            AddRunTime(*this, name, run.LastStatus(), run.RunTime());
    }
}

void TryStatistics::Add(const String& unitName, int status, Time runTime)
{
    if (status == JobStatus::Complete) {
        deferredStop = {};
        if (LongestStop(unitName))
            latestRetry = SteadyClock::now() - runTime.ToDuration();
    } else if (status == JobStatus::TimedOut && LongestStop(unitName)) {
        deferredStop = std::max(deferredStop, runTime);
    }
    AddRunTime(*this, unitName, status, runTime);
}

Time TryStatistics::LongestStop(const String& unitName) const
{
    const FrameRange frames = FramesOf(unitName);
    Time longest;
    for (const auto& [name, runTime] : timedOut) {
        if (name == unitName || Overlap(FramesOf(name), frames))
            longest = std::max(longest, runTime);
    }
    return longest;
}

double TryStatistics::RelativeLength(const String& unitName) const
{
    return std::max(1.0, static_cast<double>(FramesOf(unitName).Size()) / mostFrames);
}

}
