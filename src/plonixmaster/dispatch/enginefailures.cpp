#include "dispatch/enginefailures.h"

#include <plonix/failures.h>

#include "farm/farm.h"

namespace plonix {

map<UID, EngineFault> FindEngineFaults(const Farm& farm, const UID& engine)
{
    const auto isToBlame = [&](const UID& job) {
        return farm.jobs.Histories().OnlyOthersCompleted(job, engine);
    };

    map<UID, EngineFault> faults;
    for (const auto& [type, suspicion] : Failures::SuspicionsAgainst(engine)) {
        const uint64 jobs = std::ranges::count_if(suspicion.jobs, isToBlame);
        faults[type] = {jobs, suspicion.recentJobs};
    }
    return faults;
}

bool MayNotRetry(const Farm& farm, const EngineFault& fault, const UID& engine, const UID& job)
{
    return HasReachedLimit(fault.recentJobs, farm.maxTypeFailures)
        && Failures::EngineJobFailuresCount(engine, job) > 0
        && !farm.jobs.Histories().HasCompleted(job, engine);
}

}
