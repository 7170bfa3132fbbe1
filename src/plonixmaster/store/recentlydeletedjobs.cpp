#include "store/recentlydeletedjobs.h"

namespace plonix {
namespace {

constexpr std::chrono::seconds k_DeletedJobMemory(90);
constexpr int k_MaxCulledJobs = 500;

}

void RecentlyDeletedJobs::Push(const UID& job, TimePoint now)
{
    const TimePoint expiry = now + k_DeletedJobMemory;
    if (const auto tables = m_Tables.Lock(); tables->expiryOf.emplace(job, expiry).second)
        tables->byExpiry.emplace(expiry, job);
    Cull(now);
}

void RecentlyDeletedJobs::Forget(const UID& job)
{
    const auto tables = m_Tables.Lock();
    if (const auto node = tables->expiryOf.extract(job))
        tables->byExpiry.erase({node.mapped(), job});
}

void RecentlyDeletedJobs::Cull(TimePoint now)
{
    const auto tables = m_Tables.Lock();
    for (int culled = 0; culled < k_MaxCulledJobs; culled++) {
        const auto oldest = tables->byExpiry.begin();
        if (oldest == tables->byExpiry.end() || oldest->first >= now)
            return;
        tables->expiryOf.erase(oldest->second);
        tables->byExpiry.erase(oldest);
    }
}

}
