#pragma once

#include <utility>

#include <zelk/uid.h>

namespace plonix {

using namespace zelk;

struct Farm;

/// Returns for each product on how many of its jobs the engine is to blame for its failures: it has
/// finished no unit of them, although others have. On a large farm an engine often gets only one
/// unit of a job, so a single failure does not count once it has completed work of another job. Nor
/// do jobs whose history is not in memory, because dispatching must not wait for a file.
map<UID, uint64> CountFailedJobs(const Farm& farm, const UID& engine);

/// A negative limit is none.
inline bool HasReachedLimit(uint64 failures, int limit)
{
    return limit >= 0 && std::cmp_greater_equal(failures, limit);
}

}
