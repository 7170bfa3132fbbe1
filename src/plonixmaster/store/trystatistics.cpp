#include "store/trystatistics.h"

#include <plonix/frameset.h>
#include <plonix/jobhistory.h>
#include <plonix/jobstatus.h>

namespace plonix {

TryStatistics::TryStatistics(const JobHistory& history)
{
    for (const auto& [name, unit] : history) {
        for (const WorkRun& run : unit)
            Add(name, run.EngineID(), run.LastStatus(), run.RunTime());
    }
}

void TryStatistics::Add(const String& unitName, const UID& engine, int status, Time runTime)
{
    if (status == JobStatus::Complete) {
        longest = std::max(longest, runTime);
        mostFrames = std::max(mostFrames, FrameRange::Parse(unitName).Size());
        engines.insert(engine);
    } else if (status == JobStatus::TimedOut) {
        Time& longestStopped = timedOut[unitName];
        longestStopped = std::max(longestStopped, runTime);
    }
}

}
