#include "dispatch/jobtests.h"

#include <ranges>

#include <plonix/failures.h>
#include <plonix/jobevents.h>
#include <plonix/jobfactory.h>
#include <zelk/format.h>

#include "base/attempt.h"

namespace plonix {
namespace {

constexpr const char* k_TestAction = "run the dispatch tests for Job";

Verdict RefuseJob(Trial& trial, std::invocable auto reason)
{
    LogRefusal(trial.pass, trial.row, reason);
    return Verdict::Refused;
}

Verdict RefuseKind(Trial& trial, std::invocable auto reason)
{
    LogRefusal(trial.pass, trial.row, reason);
    return Verdict::RefusedForKind;
}

// The job by itself

/// On a refusal, calls `log` with a function that returns the end of the log line.
bool HasStartableWork(Pass& pass, JobRow& row, auto log)
{
    const Job& job = *row.job;
    const auto refuse = [&](auto reason) {
        log([&] { return String(" ") + reason() + "\n"; });
        return false;
    };

    if (row.paused)
        return refuse([] { return "Job is Paused"; });
    if (row.finished)
        return refuse([&] { return "Job is at finished status '" + job.StatusAsString() + "'"; });
    if (pass.commands.IsRunning(row.id))
        return refuse([] { return "One of the Job's event commands is still running"; });
    if (row.startAfter > pass.now.date) {
        return refuse(
            [&] { return "Job is scheduled to start in the future: " + row.startAfter.Format(); });
    }

    const JobFailures failures = GetFailures(pass.farm, row.id, row.failureLimit);
    if (HasReachedLimit(failures.count, failures.limit)) {
        return refuse([&] {
            return SFormat(
                "Job failures count (%llu) reached maximum total job failure limit (%lld)",
                failures.count, failures.limit);
        });
    }
    if (failures.nextTry > pass.now.steady) {
        return refuse([&] {
            return "Job keeps failing, and is tried again after "
                + FormatTimePoint(failures.nextTry) + " on Engines that have not failed on it";
        });
    }
    if (row.IsWaitingForAnother(pass.farm.jobs)) {
        log([&] { return job.MustWaitForJob(); });
        return false;
    }
    if (!job.WorkAvailable()) {
        return refuse([&] {
            return "No more work available\n\t" + pass.farm.work.OutstandingWorkString(row.id);
        });
    }
    return true;
}

Verdict TestWorkAvailable(Trial& trial)
{
    const bool available = HasStartableWork(trial.pass, trial.row, [&](auto reason) {
        trial.pass.log.Write(
            [&] { return "\t\tCannot start Job '" + trial.row.job->Name() + "':" + reason(); });
    });
    return available ? Verdict::Accepted : Verdict::RefusedEverywhere;
}

// The job and the engine

Verdict TestProductEnabled(Trial& trial)
{
    if (!trial.visit.disabledProducts.contains(trial.row.type))
        return Verdict::Accepted;
    return RefuseKind(trial,
                      [&] { return "Not allowed to render type " + trial.row.job->TypeString(); });
}

bool IsExcluded(const Trial& trial)
{
    return Job::Excludes(trial.row.excludeEngines, trial.visit.id, trial.visit.pools);
}

Verdict TestReadyToSend(Trial& trial)
{
    // TestNotExcluded refuses an excluded engine, and gives that as the reason.
    if (trial.row.job->IsReadyToSendWork(*trial.visit.engine) || IsExcluded(trial))
        return Verdict::Accepted;
    return RefuseJob(trial, [] { return "Job reports not ready to send work to this Engine"; });
}

Verdict TestFailures(Trial& trial)
{
    const Farm& farm = trial.pass.farm;
    const auto failures = farm.failureStreaks.Find(trial.visit.id, trial.row.type, trial.row.id);
    if (const int limit = farm.maxTypeFailures; HasReachedLimit(failures.jobsOfProduct, limit)) {
        return RefuseKind(trial, [&] {
            return SFormat("Hit Engine failure limit for this type of job (%d)", limit);
        });
    }
    if (const int limit = farm.maxJobFailures; HasReachedLimit(failures.onJob, limit)) {
        return RefuseJob(
            trial, [&] { return SFormat("Hit Engine failure limit for this job (%d)", limit); });
    }
    if (failures.nextTry > trial.pass.now.steady) {
        return RefuseJob(trial, [&] {
            return "Engine has failed on it, and gets it again after "
                + FormatTimePoint(failures.nextTry);
        });
    }
    return Verdict::Accepted;
}

Verdict TestNotExcluded(Trial& trial)
{
    if (!IsExcluded(trial))
        return Verdict::Accepted;
    return RefuseJob(trial, [] { return "Specifically excluded"; });
}

Verdict TestPool(Trial& trial)
{
    const JobRow& row = trial.row;
    if (const auto pool = FindDispatchPool(trial.pass.options, row.pool, row.includeEngines,
                                           trial.visit.id, trial.visit.pools)) {
        trial.pool = *pool;
        return Verdict::Accepted;
    }

    const auto reason = [] {
        return "No pool, or specific inclusion for this engine or any of its pools";
    };
    return row.includeEngines.empty() ? RefuseKind(trial, reason) : RefuseJob(trial, reason);
}

Verdict TestRoom(Trial& trial)
{
    if (trial.visit.room.Fits(trial.row.needs))
        return Verdict::Accepted;
    return RefuseJob(trial, [&] { return trial.visit.room.Shortage(trial.row.needs); });
}

// Limits. A pass only adds units, so a limit in units that is reached stays reached.

template <class Key>
Verdict CheckWorkLimit(const Trial& trial, int limit,
                       uint64 (Work::*outstanding)(const Key&, const UID&) const, const Key& key)
{
    if (limit == 0)
        return Verdict::Accepted;

    const uint64 count =
        (trial.pass.farm.work.*outstanding)(key, limit > 0 ? UID() : trial.visit.id);
    if (std::cmp_less(count, std::abs(int64{limit})))
        return Verdict::Accepted;
    return limit > 0 ? Verdict::RefusedEverywhere : Verdict::Refused;
}

/// A job with inclusions can reach another engine through another pool, which has other rules.
Verdict UnlessPoolVaries(const Trial& trial, Verdict refusal)
{
    return trial.row.includeEngines.empty() ? refusal : Verdict::Refused;
}

Verdict TestTypeLimit(Trial& trial)
{
    const int limit = trial.pass.limits.TypeLimit(trial.row.type);
    const Verdict verdict = CheckWorkLimit(trial, limit, &Work::OutstandingOfType, trial.row.type);
    if (verdict != Verdict::Accepted) {
        LogRefusal(trial.pass, trial.row, [&] {
            return SFormat("Hit limit (%d) for this type (%s) of job", limit,
                           trial.row.job->TypeString().c_str());
        });
    }
    return verdict;
}

Verdict TestPoolLimit(Trial& trial)
{
    const int limit = trial.pass.limits.PoolLimit(trial.pool);
    const Verdict verdict = CheckWorkLimit(trial, limit, &Work::OutstandingOfPool, trial.pool);
    if (verdict == Verdict::Accepted)
        return verdict;

    trial.pass.log.Write([&] {
        return SFormat("\t\tCannot start Job'%s': Hit limit (%d) for this pool {%s}\n",
                       trial.row.job->Name().c_str(), limit, trial.pool.ToString().c_str());
    });
    return UnlessPoolVaries(trial, verdict);
}

Verdict TestJobLimit(Trial& trial)
{
    const int limit = trial.row.usageLimit;
    const Verdict verdict = CheckWorkLimit(trial, limit, &Work::OutstandingOfJob, trial.row.id);
    if (verdict != Verdict::Accepted) {
        LogRefusal(trial.pass, trial.row,
                   [&] { return SFormat("Hit limit for this job (%d)", limit); });
    }
    return verdict;
}

Verdict TestStagger(Trial& trial)
{
    Pass& pass = trial.pass;
    const StaggerSettings& rule = StaggerOf(pass, trial.row, trial.pool);
    if (!pass.lastDispatches.HitStaggerLimit(rule, trial.visit.id, pass.now.steady))
        return Verdict::Accepted;

    pass.log.Write(
        [&] { return "\t\tCannot start job '" + trial.row.job->Name() + "': " + rule.Refusal(); });
    return rule.DependsOnEngine() ? Verdict::Refused
                                  : UnlessPoolVaries(trial, Verdict::RefusedEverywhere);
}

Verdict TestUserLimits(Trial& trial)
{
    const String& creator = trial.row.creator;
    for (const int limit : trial.pass.limits.CreatorLimits(creator)) {
        const Verdict verdict = CheckWorkLimit(trial, limit, &Work::OutstandingForCreator, creator);
        if (verdict != Verdict::Accepted) {
            LogRefusal(trial.pass, trial.row, [&] {
                return SFormat("Job's creator '%s' has already reached worker limit of '%d'",
                               creator.c_str(), limit);
            });
            return verdict;
        }
    }
    return Verdict::Accepted;
}

// Handlers get copies, because a published job must not change.
Verdict TestEventHandlers(Trial& trial)
{
    CheckJobForWorkEvt event;
    event.engineID = trial.visit.id;
    event.job = SDuplicateJob(*trial.row.job, /*copyDistributor=*/true);
    if (trial.best)
        event.work = SDuplicateJob(*trial.best->job, /*copyDistributor=*/true);
    event.Trigger();

    if (event.allow)
        return Verdict::Accepted;
    return RefuseJob(trial, [&] { return "CheckJobForWorkEvt denied it: " + event.reason; });
}

// The orders of the tests

using DispatchTest = Verdict (*)(Trial&);

/// The first refusal in this order is the one that the log gives.
constexpr DispatchTest k_LoggedOrder[] = {
    TestWorkAvailable, TestProductEnabled, TestReadyToSend, TestFailures,  TestNotExcluded,
    TestPool,          TestRoom,           TestTypeLimit,   TestPoolLimit, TestJobLimit,
    TestStagger,       TestEventHandlers,  TestUserLimits};

/// TestStagger and TestEventHandlers have side effects, so the same tests must precede them.
constexpr DispatchTest k_QuickOrder[] = {TestProductEnabled, TestPool,        TestNotExcluded,
                                         TestFailures,       TestTypeLimit,   TestPoolLimit,
                                         TestJobLimit,       TestReadyToSend, TestStagger,
                                         TestEventHandlers,  TestUserLimits};

constexpr DispatchTest k_RepeatedTests[] = {TestWorkAvailable, TestReadyToSend, TestNotExcluded,
                                            TestRoom, TestJobLimit};

Verdict FirstRefusal(std::span<const DispatchTest> tests, Trial& trial)
{
    Verdict verdict = Verdict::Accepted;
    const bool completed = Attempt(k_TestAction, *trial.row.job, [&] {
        for (auto test = tests.begin(); test != tests.end() && verdict == Verdict::Accepted; ++test)
            verdict = (*test)(trial);
    });
    if (completed)
        return verdict;

    LogRefusal(trial.pass, trial.row,
               [] { return "A test failed with an error; see the master's log"; });
    return Verdict::RefusedEverywhere;
}

}

bool JobWorkAvailable(Pass& pass, JobRow& row)
{
    bool available = false;
    Attempt(k_TestAction, *row.job, [&] { available = HasStartableWork(pass, row, [](auto) {}); });
    return available;
}

Verdict ApplyTests(Trial& trial)
{
    return trial.pass.log.IsRead() ? FirstRefusal(k_LoggedOrder, trial)
                                   : FirstRefusal(k_QuickOrder, trial);
}

Verdict RepeatTests(Trial& trial)
{
    return FirstRefusal(k_RepeatedTests, trial);
}

std::optional<UID> FindDispatchPool(const DistributionOptions& options, const UID& jobPool,
                                    const set<UID>& includeEngines, const UID& engine,
                                    const vector<UID>& pools)
{
    const auto isInPool = [&](const UID& pool) {
        return !pool || pool == engine || std::ranges::find(pools, pool) != pools.end();
    };

    // A search pool by pool sees only the jobs of the engine's pools in the first place.
    if (!options.ignorePoolPriority || (jobPool ? isInPool(jobPool) : options.useWholeSystem))
        return jobPool;

    const auto reversed = includeEngines | std::views::reverse;
    const auto included = std::ranges::find_if(reversed, isInPool);
    return included == reversed.end() ? std::nullopt : std::optional(*included);
}

const StaggerSettings& StaggerOf(Pass& pass, const JobRow& row, const UID& pool)
{
    return pass.limits.Stagger(row.stagger, pool ? pool : row.pool, row.type);
}

}
