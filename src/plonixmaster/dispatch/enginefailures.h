#pragma once

#include <utility>

#include <zelk/uid.h>

namespace plonix {

using namespace zelk;

struct Farm;

/// Returns for each product on how many of its jobs the engine is to blame for its failures: it has
/// finished no unit of them, although others have. Jobs whose history is not in memory do not count,
/// because dispatching must not wait for a file.
map<UID, uint64> CountFailedJobs(const Farm& farm, const UID& engine);

/// A negative limit is none.
inline bool HasReachedLimit(uint64 failures, int limit)
{
    return limit >= 0 && std::cmp_greater_equal(failures, limit);
}

}
