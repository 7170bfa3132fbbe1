#include "store/trystatistics.h"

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

/// Counts the frames that a step leaves out too. With these, a large unit only gets more time.
int64 FrameCount(const String& unitName)
{
    return std::max<int64>(1, FramesOf(unitName).Size());
}

bool Overlap(const FrameRange& a, const FrameRange& b)
{
    return std::max(a.first, b.first) <= std::min(a.last, b.last);
}

}

TryStatistics::TryStatistics(const JobHistory& history)
{
    for (const auto& [name, unit] : history) {
        for (const WorkRun& run : unit)
            Add(name, run.LastStatus(), run.RunTime());
    }
}

void TryStatistics::Add(const String& unitName, int status, Time runTime)
{
    if (status == JobStatus::Complete) {
        m_Total += runTime;
        ++m_Complete;
        m_Frames += FrameCount(unitName);
        m_LongestRecentStop = {};
    } else if (status == JobStatus::TimedOut) {
        Stop& stop = m_Stops[unitName];
        stop = {FramesOf(unitName), std::max(stop.longest, runTime)};
        m_LongestRecentStop = std::max(m_LongestRecentStop, runTime);
    }
}

Time TryStatistics::Average() const
{
    return m_Complete ? Time(m_Total.TotalMilliseconds() / m_Complete) : Time();
}

Time TryStatistics::Average(const String& unitName) const
{
    if (!m_Complete)
        return {};
    const int64 perFrame = m_Total.TotalMilliseconds() / m_Frames;
    return std::max(Average(), Time(perFrame * FrameCount(unitName)));
}

Time TryStatistics::LongestStop(const String& unitName) const
{
    const FrameRange frames = FramesOf(unitName);
    Time longest = m_LongestRecentStop;
    for (const auto& [name, stop] : m_Stops) {
        if (name == unitName || Overlap(stop.frames, frames))
            longest = std::max(longest, stop.longest);
    }
    return longest;
}

}
