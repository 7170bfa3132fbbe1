#include "farm/failurebackoff.h"

#include <algorithm>

#include <plonix/job.h>

namespace plonix {
namespace {

using namespace std::chrono_literals;

constexpr Duration k_ShortestPause = 20s;
constexpr Duration k_LongestPause = 1h;
constexpr Duration k_LongestPauseOfJob = 24h;
constexpr Duration k_LongestPauseInDoubt = 1min;
/// An engine that has just crashed lets others have the units that it has lost.
constexpr Duration k_PauseAfterCrash = 2s;

/// After so many failures in a row, engines in doubt wait for a job.
constexpr int k_DoubtfulJob = 2;
/// After so many failures on jobs that others complete, the next ones tell nothing about their jobs.
constexpr int k_FailuresOfBrokenEngine = 2;

}

void FailureBackoff::Streak::Add(TimePoint now)
{
    if (count++ == 0)
        first = now;
    latest = latestTry = now;
}

TimePoint FailureBackoff::Streak::NextTry(Duration longest, int factor) const
{
    return latestTry + std::min(factor * std::max(latest - first, k_ShortestPause), longest);
}

TimePoint FailureBackoff::GetNextTry(const UID& job, unsigned int limit) const
{
    return GetNextTry(job, limit, k_LongestPauseOfJob);
}

TimePoint FailureBackoff::GetNextTryInDoubt(const UID& job) const
{
    return GetNextTry(job, k_DoubtfulJob, k_LongestPauseInDoubt);
}

TimePoint FailureBackoff::GetNextTry(const UID& jobID, unsigned int limit, Duration longest) const
{
    const auto records = m_Records.Lock();
    const auto job = records->jobs.find(jobID);
    if (job == records->jobs.end() || !job->second.all.HasReached(limit))
        return TimePoint::min();
    return job->second.all.NextTry(longest);
}

FailureBackoff::NextTry FailureBackoff::GetNextTry(const UID& engineID, const UID& type,
                                                   const UID& jobID, const Limits& limits) const
{
    NextTry next;
    const auto records = m_Records.Lock();
    const auto engine = records->engines.find({engineID, type});
    const bool isInDoubt = engine != records->engines.end() && limits.ofProduct > 0;
    if (isInDoubt && engine->second.streak.HasReached(limits.ofProduct))
        next.ofProduct = engine->second.streak.NextTry(k_LongestPause);

    const auto found = records->jobs.find(jobID);
    if (found == records->jobs.end())
        return next;
    const JobRecord& job = found->second;
    const auto own = job.engines.find(engineID);
    const bool hasFailed = own != job.engines.end();
    if (hasFailed && limits.ofJob > 0) {
        next.ofJob = own->second.latestCrash + k_PauseAfterCrash;
        if (own->second.HasReached(limits.ofJob))
            next.ofJob = std::max(next.ofJob, own->second.NextTry(k_LongestPause));
    }
    if (isInDoubt && job.all.HasReached(k_DoubtfulJob)) {
        const bool isAtLimit = job.all.HasReached(limits.ofAll);
        next.ofJob =
            std::max(next.ofJob,
                     job.all.NextTry(isAtLimit ? k_LongestPauseOfJob : k_LongestPauseInDoubt,
                                     isAtLimit || hasFailed ? 2 : 1));
    }
    return next;
}

set<UID> FailureBackoff::ProductsInDoubt(const UID& engine, const Limits& limits) const
{
    set<UID> products;
    if (limits.ofProduct <= 0)
        return products;

    const auto records = m_Records.Lock();
    auto record = records->engines.lower_bound({engine, UID()});
    for (; record != records->engines.end() && record->first.first == engine; ++record)
        products.insert(record->first.second);
    return products;
}

void FailureBackoff::UnitSent(const Job& job, const UID& engine, TimePoint now)
{
    const auto records = m_Records.Lock();
    const auto failing = records->engines.find({engine, job.Type()});
    if (failing != records->engines.end())
        failing->second.streak.latestTry = now;
    const auto found = records->jobs.find(job.ID());
    if (found == records->jobs.end())
        return;
    found->second.all.latestTry = now;
    if (const auto own = found->second.engines.find(engine); own != found->second.engines.end())
        own->second.latestTry = now;
}

void FailureBackoff::UnitFailed(const Job& unit, const UID& engine, TimePoint now)
{
    const auto records = m_Records.Lock();
    const auto [position, isNew] = records->engines.try_emplace({engine, unit.Type()});
    EngineRecord& record = position->second;
    if (isNew)
        record.streak.first = now;
    record.streak.latest = record.streak.latestTry = now;
    ++record.unattributed[unit.Parent()];

    JobRecord& job = records->jobs[unit.Parent()];
    job.engines[engine].Add(now);
    if (record.streak.count < k_FailuresOfBrokenEngine)
        job.all.Add(now);
}

bool FailureBackoff::UnitLost(const Job& unit, const UID& engine, TimePoint sent, TimePoint now)
{
    const auto records = m_Records.Lock();
    OwnStreak& own = records->jobs[unit.Parent()].engines[engine];
    if (own.count > 0 && sent <= own.latestCrash)
        return false;
    own.Add(now);
    own.latestCrash = now;
    return true;
}

void FailureBackoff::UnitCompleted(const Job& unit, const UID& engine)
{
    const UID type = unit.Type();
    const auto records = m_Records.Lock();
    records->engines.erase({engine, type});
    const auto found = records->jobs.find(unit.Parent());
    if (found == records->jobs.end())
        return;

    JobRecord& job = found->second;
    job.engines.erase(engine);
    job.all = {};
    for (const auto& [other, failures] : job.engines) {
        if (const auto record = records->engines.find({other, type});
            record != records->engines.end())
            record->second.streak.count +=
                std::exchange(record->second.unattributed[unit.Parent()], 0);
    }
    if (job.engines.empty())
        records->jobs.erase(found);
}

void FailureBackoff::UnitStopped(const Job& unit)
{
    const auto records = m_Records.Lock();
    if (const auto job = records->jobs.find(unit.Parent()); job != records->jobs.end())
        job->second.all.latestTry = job->second.all.latest;
}

void FailureBackoff::ResetEngine(const UID& engine)
{
    const auto records = m_Records.Lock();
    std::erase_if(records->engines,
                  [&](const auto& record) { return record.first.first == engine; });
    for (auto& [id, job] : records->jobs)
        job.engines.erase(engine);
}

void FailureBackoff::ResetJob(const UID& job)
{
    const auto records = m_Records.Lock();
    records->jobs.erase(job);
    for (auto& [id, engine] : records->engines)
        engine.unattributed.erase(job);
}

void FailureBackoff::Clear()
{
    m_Records.Exchange({});
}

}
