#include "dispatch/jobsearch.h"

#include <plonix/product.h>

namespace plonix {
namespace {

/// Jobs with a lower effective priority are never dispatched.
constexpr int k_LowestDispatchedPriority = -1;
constexpr int k_BoostPoints = 100;

/// Such a job also ends the walk, so that jobs with a lower priority do not start either.
bool IsPausedByPriority(const Pass& pass, const JobRow& row)
{
    return pass.options.priorityZeroIsPaused && row.priority == 0;
}

/// The number of units that a job may start with a raised priority.
int BoostedUnits(Pass& pass, const JobRow& row)
{
    if (IsPausedByPriority(pass, row))
        return 0;

    String boost =
        row.hasOwnBoost ? row.job->Get(p_PriorityBoost) : pass.limits.PriorityBoost(row.type);
    try {
        if (boost.Contains("$("))
            boost = row.job->FormatStringWithParameters(boost);
    } catch (const Exception&) {
        return 0; // the expansion has logged why it failed
    }
    return boost.Empty() || boost.Int() < 0 ? pass.options.globalPriorityBoost : boost.Int();
}

int GetEffectivePriority(Pass& pass, const JobRow& row)
{
    const int boost = BoostedUnits(pass, row);
    if (boost <= 0)
        return row.priority;

    // The history has the running units too, but it may not be in memory.
    const uint64 started = std::max(pass.farm.jobs.Histories().GetFinishedWorkCount(row.id),
                                    pass.farm.work.OutstandingOfJob(row.id));
    if (std::cmp_greater_equal(started, boost))
        return row.priority;
    return std::min(row.priority, std::numeric_limits<int>::max() - k_BoostPoints) + k_BoostPoints;
}

}

bool JobSearch::Candidate::operator<(const Candidate& other) const
{
    if (priority != other.priority)
        return priority > other.priority;
    return std::tie(row->created, row->id) < std::tie(other.row->created, other.row->id);
}

Choice JobSearch::FindJobForEngine(const EngineVisit& visit, int queue)
{
    m_Pass.log.Write([&] {
        const String name = DispatchQueueName(static_cast<Product::DispatchQueue>(queue));
        return "\t---- Looking in '" + name + "' queue ----\n";
    });

    if (m_Pass.options.ignorePoolPriority)
        return FindWorkInPool(visit, {UID::Full, queue});

    if (const Choice choice = FindWorkInPool(visit, {visit.id, queue}))
        return choice;
    for (const UID& pool : visit.pools) {
        if (const Choice choice = FindWorkInPool(visit, {pool, queue}))
            return choice;
    }
    return m_Pass.options.useWholeSystem ? FindWorkInPool(visit, {UID::Null, queue}) : Choice();
}

Choice JobSearch::FindWorkInPool(const EngineVisit& visit, const JobRows::ListKey& key)
{
    m_Pass.log.Write([&] { return "\tLooking for work in pool '" + key.first.ToString() + "'\n"; });

    const auto rows = m_Pass.rows.Lists().find(key);
    if (rows == m_Pass.rows.Lists().end())
        return {};

    const Selection selection = SelectionFor(visit);
    const auto [position, isNew] = m_Candidates[key].try_emplace(selection);
    Candidates& candidates = position->second;
    if (isNew)
        candidates = Select(rows->second, selection);

    // Jobs mostly close in the order of the list. Later engines need not walk past them.
    candidates.erase(candidates.begin(), std::ranges::find_if(candidates, [](const Candidate& c) {
                         return c.alwaysVisited || !c.row->closed;
                     }));

    m_LatestKey = key;
    const Choice choice = Walk(visit, candidates);
    m_Pass.log.SetJob(UID::Null);
    return choice;
}

JobSearch::Selection JobSearch::SelectionFor(const EngineVisit& visit) const
{
    if (m_Pass.log.IsRead())
        return Selection::All;
    return visit.room.HasFreeCores() ? Selection::Startable : Selection::StartableWithoutCores;
}

JobSearch::Candidates JobSearch::Select(const vector<JobRow*>& rows, Selection selection)
{
    Candidates candidates;
    for (JobRow* row : rows) {
        const bool alwaysVisited = selection == Selection::All || m_Pass.log.IsJobWatched(row->id)
            || IsPausedByPriority(m_Pass, *row);
        if (!alwaysVisited) {
            if (selection == Selection::StartableWithoutCores && row->needs.cpus >= 0)
                continue;
            row->closed = !JobWorkAvailable(m_Pass, *row);
            if (row->closed)
                continue;
        }
        const int priority = GetEffectivePriority(m_Pass, *row);
        candidates.push_back({row->needs, priority, row, KindNumber(*row), alwaysVisited});
    }
    std::sort(candidates.begin(), candidates.end());
    return candidates;
}

unsigned int JobSearch::KindNumber(const JobRow& row)
{
    return m_Kinds.try_emplace(KindOf(row), m_Kinds.size()).first->second;
}

Choice JobSearch::Walk(const EngineVisit& visit, const Candidates& candidates)
{
    m_RefusedKinds.assign(m_Kinds.size(), false);
    Choice best;
    int bestPriority = k_LowestDispatchedPriority;
    for (const Candidate& candidate : candidates) {
        if (candidate.priority < bestPriority)
            break;
        JobRow& row = *candidate.row;
        if (!candidate.alwaysVisited
            && (!visit.room.Fits(candidate.needs) || m_RefusedKinds[candidate.kind] || row.closed))
            continue;

        if (IsPausedByPriority(m_Pass, row)) {
            LogPausedJobs(candidates);
            break;
        }
        m_Pass.log.SetJob(row.id);
        if (const Choice better = Examine(visit, candidate, best)) {
            if (m_Pass.options.fifo)
                return better;
            best = better;
            bestPriority = candidate.priority;
        }
    }
    return best;
}

void JobSearch::LogPausedJobs(const Candidates& candidates)
{
    if (!m_Pass.log.HasReaders())
        return;

    for (const Candidate& candidate : candidates) {
        if (!IsPausedByPriority(m_Pass, *candidate.row))
            continue;
        m_Pass.log.SetJob(candidate.row->id);
        LogRefusal(m_Pass, *candidate.row, [] { return "Job is Paused"; });
    }
}

Choice JobSearch::Examine(const EngineVisit& visit, const Candidate& candidate, const Choice& best)
{
    JobRow& row = *candidate.row;
    if (visit.failedJobs.contains(row.id)) {
        LogRefusal(m_Pass, row, [] { return "Sending work to this Engine failed in this pass"; });
        return {};
    }

    Trial trial{m_Pass, visit, row, best.row};
    const Verdict verdict = ApplyTests(trial);
    if (verdict == Verdict::RefusedForKind)
        m_RefusedKinds[candidate.kind] = true;
    if (verdict == Verdict::RefusedEverywhere)
        row.closed = true;
    if (verdict != Verdict::Accepted || (best && !JobIsLessRecentlySent(row, *best.row)))
        return {};
    return {&row, trial.pool};
}

bool JobSearch::JobIsLessRecentlySent(const JobRow& candidate, const JobRow& best)
{
    const Work& work = m_Pass.farm.work;
    const auto order = work.OutstandingOfJob(candidate.id) <=> work.OutstandingOfJob(best.id);
    if (order < 0
        || (order == 0 && m_Pass.lastDispatches.LessRecentlyDispatched(candidate.id, best.id)))
        return true;

    LogRefusal(m_Pass, candidate, [&] {
        return "Job has more outstanding work than current best " + best.job->Name();
    });
    return false;
}

void JobSearch::Reconsider(JobRow& row)
{
    row.Update();
    const bool leftPool = m_LatestKey.first != UID::Full && m_LatestKey.first != row.pool;
    row.closed = leftPool || !JobWorkAvailable(m_Pass, row);

    // The unit can have used up the job's priority boost.
    const int priority = GetEffectivePriority(m_Pass, row);
    for (auto& [selection, candidates] : m_Candidates[m_LatestKey]) {
        const auto found = std::ranges::find(candidates, &row, &Candidate::row);
        if (found == candidates.end())
            continue;

        found->kind = KindNumber(row); // the job can have been edited
        if (found->priority == priority)
            continue;

        Candidate moved = *found;
        moved.priority = priority;
        candidates.erase(found);
        candidates.insert(std::upper_bound(candidates.begin(), candidates.end(), moved), moved);
    }
}

}
