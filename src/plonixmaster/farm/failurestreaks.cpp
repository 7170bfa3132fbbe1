#include "farm/failurestreaks.h"

#include <algorithm>

#include <plonix/job.h>

namespace plonix {
namespace {

using namespace std::chrono_literals;

constexpr uint64 k_UnitsBeforePauses = 5;
constexpr Duration k_ShortestPause = 20s;
constexpr Duration k_LongestPause = 2h;

}

TimePoint FailureStreaks::JobRecord::NextTry(int factor) const
{
    if (failedUnits < k_UnitsBeforePauses)
        return TimePoint::min();
    const Duration pause = std::clamp((latest - first) / 2, k_ShortestPause, k_LongestPause);
    return std::min(latestTry + factor * pause, endOfPauses);
}

FailureStreaks::OfJob FailureStreaks::Find(const UID& id) const
{
    const auto records = m_Records.Lock();
    const auto job = records->jobs.find(id);
    if (job == records->jobs.end())
        return {};
    return {job->second.failures, job->second.NextTry(1)};
}

FailureStreaks::OfEngine FailureStreaks::Find(const UID& engineID, const UID& type,
                                              const UID& jobID) const
{
    OfEngine result;
    const auto records = m_Records.Lock();
    if (const auto engine = records->engines.find({engineID, type});
        engine != records->engines.end())
        result.jobsOfProduct = engine->second.jobs.size();

    const auto job = records->jobs.find(jobID);
    if (job == records->jobs.end())
        return result;
    if (const auto own = job->second.engines.find(engineID); own != job->second.engines.end()) {
        result.onJob = own->second.counted;
        result.nextTry = job->second.NextTry(2);
    }
    return result;
}

bool FailureStreaks::GetsOneEngineAtATime(const UID& id, TimePoint now) const
{
    const auto records = m_Records.Lock();
    const auto job = records->jobs.find(id);
    return job != records->jobs.end() && job->second.failedUnits >= k_UnitsBeforePauses
        && now < job->second.endOfPauses;
}

void FailureStreaks::UnitSent(const UID& id, TimePoint now)
{
    const auto records = m_Records.Lock();
    const auto found = records->jobs.find(id);
    if (found == records->jobs.end())
        return;

    JobRecord& job = found->second;
    job.latestTry = now;
    job.endOfPauses = std::min(job.endOfPauses, now + 2 * job.latestRunTime);
}

void FailureStreaks::UnitFailed(const Job& unit, const UID& engine, TimePoint sent, TimePoint now)
{
    const auto records = m_Records.Lock();
    JobRecord& job = records->jobs[unit.Parent()];
    vector<TimePoint>& own = job.engines[engine].failures;
    if (own.empty() || sent > own.back())
        own.push_back(now);

    const bool isNew = job.failures == 0 || sent > job.latest;
    if (isNew) {
        if (job.failures++ == 0)
            job.first = now;
        job.latest = now;
    }
    if (isNew || unit.Status() != JobStatus::Lost) {
        ++job.failedUnits;
        job.latestTry = now;
        job.latestRunTime = now - sent;
        job.endOfPauses = TimePoint::max();
    }
}

void FailureStreaks::UnitCompleted(const Job& unit, const UID& engine, TimePoint sent,
                                   TimePoint now)
{
    const UID type = unit.Type();
    const auto records = m_Records.Lock();
    records->engines.erase({engine, type});
    const auto found = records->jobs.find(unit.Parent());
    if (found == records->jobs.end())
        return;

    JobRecord& job = found->second;
    job.failures = job.failedUnits = 0;
    job.engines.erase(engine);
    for (auto& [id, own] : job.engines) {
        const auto begin = own.failures.begin() + own.counted;
        const auto end = std::upper_bound(begin, own.failures.end(), sent);
        if (begin == end)
            continue;

        ++own.counted;
        EngineRecord& other = records->engines[{id, type}];
        if ((other.jobs.empty() || *std::prev(end) > other.latest)
            && other.jobs.insert(unit.Parent()).second)
            other.latest = now;
        own.failures.erase(begin, std::prev(end)); // they can be one outage
    }
    if (job.engines.empty())
        records->jobs.erase(found);
}

void FailureStreaks::ResetEngine(const UID& engine)
{
    const auto records = m_Records.Lock();
    std::erase_if(records->engines,
                  [&](const auto& record) { return record.first.first == engine; });
    for (auto& [id, job] : records->jobs)
        job.engines.erase(engine);
    std::erase_if(records->jobs, [](const auto& record) { return record.second.engines.empty(); });
}

void FailureStreaks::ResetJob(const UID& job)
{
    m_Records.Lock()->jobs.erase(job);
}

void FailureStreaks::Clear()
{
    m_Records.Exchange({});
}

}
