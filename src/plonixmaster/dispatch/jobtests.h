#pragma once

#include "dispatch/pass.h"

// The tests that a job must pass before an engine gets its work. Each refusal is a line in the
// dispatch log. An exception from a distributor or an event handler is logged and is a refusal too.
namespace plonix {

enum class Verdict {
    Accepted,
    Refused,
    /// This engine would refuse every job of the same JobKind.
    RefusedForKind,
    /// Every other engine would be refused too, for the rest of the pass.
    RefusedEverywhere,
};

/// The product, the pool, and whether the job includes further engines or pools.
using JobKind = std::tuple<UID, UID, bool>;

inline JobKind KindOf(const JobRow& row)
{
    return {row.type, row.pool, !row.includeEngines.empty()};
}

/// A job that is tested for an engine.
struct Trial {
    Pass& pass;
    const EngineVisit& visit;
    JobRow& row;
    const JobRow* best = nullptr; ///< The job that the search prefers so far.
    UID pool = {}; ///< Set by the tests: the pool through which the job reaches the engine.
};

/// The one test that does not depend on an engine: whether the job has work that may start now.
/// Writes no line to the dispatch log.
[[nodiscard]] bool JobWorkAvailable(Pass& pass, JobRow& row);

/// Applies all tests. If nobody reads the log, JobWorkAvailable and the engine's room must have
/// been tested already, and the cheapest of the others go first.
Verdict ApplyTests(Trial& trial);

/// Repeats the tests whose result a concurrent change of the job can have reversed. They trigger no
/// event, so the caller may hold the job's entry lock.
Verdict RepeatTests(Trial& trial);

/// Returns the pool through which an engine in `pools` gets a job, or nothing if it does not get it.
std::optional<UID> FindDispatchPool(const DistributionOptions& options, const UID& jobPool,
                                    const set<UID>& includeEngines, const UID& engine,
                                    const vector<UID>& pools);

/// The stagger rule for a job that is dispatched through `pool`.
const StaggerSettings& StaggerOf(Pass& pass, const JobRow& row, const UID& pool);

/// Writes the usual line of a refusal.
void LogRefusal(Pass& pass, const JobRow& row, std::invocable auto reason)
{
    pass.log.Write(
        [&] { return "\t\tCannot start Job '" + row.job->Name() + "': " + reason() + "\n"; });
}

}
