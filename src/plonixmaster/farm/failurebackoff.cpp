#include "farm/failurebackoff.h"

#include <cmath>

#include <plonix/job.h>

namespace plonix {
namespace {

using namespace std::chrono_literals;

constexpr Duration k_ShortestPause = 20s;
constexpr Duration k_LongestPause = 24h;

}

TimePoint FailureBackoff::JobRecord::NextTry(int ownFailures, int blame) const
{
    if (completes && ownFailures == 0)
        return TimePoint::min();

    const double growth = std::pow(2, retries + ownFailures + blame);
    return latest
        + (growth < k_LongestPause / k_ShortestPause
               ? std::chrono::duration_cast<Duration>(k_ShortestPause * growth)
               : k_LongestPause);
}

FailureBackoff::NextTry FailureBackoff::GetNextTry(const UID& engineID, const UID& type,
                                                   const UID& jobID, int maxTypeFailures) const
{
    const auto records = m_Records.Lock();
    const auto engine = records->engines.find({engineID, type});
    if (engine == records->engines.end() || maxTypeFailures < 0)
        return {};

    NextTry next;
    const EngineRecord& record = engine->second;
    if (record.attributable >= maxTypeFailures)
        next.ofProduct = record.latest + std::max(k_ShortestPause, record.latest - record.first);
    if (const auto job = records->jobs.find(jobID); job != records->jobs.end()) {
        const auto own = job->second.engines.find(engineID);
        if (own == job->second.engines.end())
            next.ofJob = job->second.NextTry(0, record.attributable);
        else if (job->second.IsOpenTo(record))
            next.ofJob = record.latest + k_ShortestPause;
        else
            next.ofJob = job->second.NextTry(own->second.count, record.attributable);
    }
    return next;
}

TimePoint FailureBackoff::GetFirstTry(const UID& job) const
{
    const auto records = m_Records.Lock();
    const auto record = records->jobs.find(job);
    return record == records->jobs.end() ? TimePoint::min() : record->second.NextTry(0, 0);
}

set<UID> FailureBackoff::FailingProducts(const UID& engine, int maxTypeFailures) const
{
    set<UID> products;
    if (maxTypeFailures < 0)
        return products;

    const auto records = m_Records.Lock();
    auto record = records->engines.lower_bound({engine, UID()});
    for (; record != records->engines.end() && record->first.first == engine; ++record)
        products.insert(record->first.second);
    return products;
}

void FailureBackoff::UnitSent(const Job& job, const UID& engine, TimePoint now)
{
    const bool completes = job.PercentDone() > 0;
    const auto records = m_Records.Lock();
    const auto failing = records->engines.find({engine, job.Type()});
    if (failing == records->engines.end())
        return;

    const auto [position, isNew] = records->jobs.try_emplace(job.ID());
    JobRecord& record = position->second;
    if (isNew)
        record.completes = completes;
    if (record.IsOpenTo(failing->second))
        return;
    record.latest = now;
    if (!record.engines.empty())
        ++record.retries;
}

void FailureBackoff::UnitFailed(const Job& unit, const UID& engine, TimePoint now)
{
    const auto records = m_Records.Lock();
    const std::pair key(engine, unit.Type());
    EngineRecord& record = records->engines.try_emplace(key, EngineRecord{now, now}).first->second;
    record.latest = now;
    ++record.count;

    const auto [position, isNew] = records->jobs.try_emplace(unit.Parent());
    JobRecord& job = position->second;
    if (isNew || !job.IsOpenTo(record))
        job.latest = now;
    job.completes = false;
    JobRecord::Failures& failures = job.engines[engine];
    failures = {.count = failures.count + 1};
}

void FailureBackoff::UnitCompleted(const Job& unit, const UID& engine)
{
    const UID type = unit.Type();
    const auto records = m_Records.Lock();
    const bool wasFailing = records->engines.erase({engine, type}) > 0;
    const auto found = records->jobs.find(unit.Parent());
    if (found == records->jobs.end())
        return;

    JobRecord& job = found->second;
    job.engines.erase(engine);
    if (job.engines.empty()) {
        records->jobs.erase(found);
        return;
    }

    job.completes = true;
    if (wasFailing)
        job.retries = 0;
    for (auto& [other, failures] : job.engines) {
        if (std::exchange(failures.othersCompleted, true))
            continue;
        if (const auto record = records->engines.find({other, type});
            record != records->engines.end())
            ++record->second.attributable;
    }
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
    m_Records.Lock()->jobs.erase(job);
}

void FailureBackoff::Clear()
{
    m_Records.Exchange({});
}

}
