#include "dispatch/enginefailures.h"

#include <plonix/failures.h>

#include "farm/farm.h"

namespace plonix {

map<UID, uint64> CountFailedJobs(const Farm& farm, const UID& engine)
{
    const auto isToBlame = [&](const UID& job) {
        return farm.jobs.Histories().OnlyOthersCompleted(job, engine);
    };

    map<UID, uint64> counts;
    for (const auto& [type, jobs] : Failures::RecentOrRepeatedFailures(engine))
        counts[type] = std::ranges::count_if(jobs, isToBlame);
    return counts;
}

}
