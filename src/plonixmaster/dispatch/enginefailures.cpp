#include "dispatch/enginefailures.h"

#include <plonix/failures.h>

#include "farm/farm.h"

namespace plonix {

map<UID, uint64> CountFailedJobs(const Farm& farm, const UID& engine)
{
    const auto isToBlame = [&](const Failures::FailureItem& item) {
        return item.failures > 0 && farm.jobs.Histories().OnlyOthersCompleted(item.job, engine);
    };

    map<UID, uint64> counts;
    for (const auto& [type, jobs] : Failures::AllEngineFailures(engine))
        counts[type] = std::ranges::count_if(jobs, isToBlame);
    return counts;
}

}
