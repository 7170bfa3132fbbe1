#pragma once

#include <plonix/clock.h>
#include <zelk/guarded.h>
#include <zelk/uid.h>

namespace plonix {

using namespace zelk;

/// The jobs that were deleted in the last 90 seconds, so that late messages do not bring them back.
///
/// Thread-safe. Its lock is a leaf.
class RecentlyDeletedJobs {
public:
    /// A job that is already listed keeps its expiry time.
    void Push(const UID& job, TimePoint now);
    void Forget(const UID& job);
    /// Removes at most 500 expired jobs, so that a mass deletion does not stall the caller.
    void Cull(TimePoint now);
    void Clear() { m_Tables.Exchange({}); }

    bool Deleted(const UID& job) const { return m_Tables.Read()->expiryOf.contains(job); }

private:
    struct Tables {
        map<UID, TimePoint> expiryOf;
        set<std::pair<TimePoint, UID>> byExpiry;
    };

    SharedGuarded<Tables> m_Tables;
};

}
