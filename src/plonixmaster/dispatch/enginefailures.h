#pragma once

#include <utility>

#include <zelk/uid.h>

namespace plonix {

using namespace zelk;

struct Farm;

/// How far an engine is to blame for its failures on the jobs of one product.
struct EngineFault {
    /// It has finished no unit of these jobs, although others have. On a large farm an engine often
    /// gets only one unit of a job, so a single failure does not count once it has completed work of
    /// another job. Nor do jobs whose history is not in memory, because dispatching must not wait
    /// for a file.
    uint64 jobs = 0;
    /// It has completed nothing since it failed on these jobs, although others have. That tells
    /// earlier that it is broken, but the jobs can be at fault too.
    uint64 recentJobs = 0;
};

/// Returns the faults by product.
map<UID, EngineFault> FindEngineFaults(const Farm& farm, const UID& engine);

/// True if the engine has failed on the job, and seems to be broken. Several broken engines would
/// otherwise take each waiting job to its total limit, before any other engine has begun it.
bool MayNotRetry(const Farm& farm, const EngineFault& fault, const UID& engine, const UID& job);

/// A negative limit is none.
inline bool HasReachedLimit(uint64 failures, int limit)
{
    return limit >= 0 && std::cmp_greater_equal(failures, limit);
}

}
