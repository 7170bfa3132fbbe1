#include "farm/worklist.h"

#include <unordered_map>

#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/parameter.h>
#include <zelk/log.h>

#include "farm/changefeed.h"
#include "farm/engineinfo.h"
#include "farm/enginelist.h"
#include "farm/farmstatus.h"
#include "farm/jobinfo.h"
#include "farm/joblist.h"
#include "farm/pools.h"

namespace plonix {
namespace {

using Work = WorkList::Work;
using Index = std::unordered_map<UID, vector<Work>>;

/// Returns the other units of the marked jobs and engines, whose values the work lists show too.
ChangeFeed::IDs FindUnits(const ChangeFeed::IDs& changed);

struct WorkState {
    std::unordered_map<UID, Work> units;
    Index byJob;
    Index byEngine;
    uint64 report = 0;
    ChangeFeed changes{FindUnits};
};

WorkState& GetWorkState()
{
    static auto& state = *new WorkState;
    return state;
}

const vector<Work>& Find(const Index& index, const UID& id)
{
    static const vector<Work> none;
    const auto found = index.find(id);
    return found == index.end() ? none : found->second;
}

void Erase(Index& index, const UID& id, const Work& work)
{
    const auto found = index.find(id);
    std::erase(found->second, work);
    if (found->second.empty())
        index.erase(found);
}

ChangeFeed::IDs FindUnits(const ChangeFeed::IDs& changed)
{
    const WorkState& state = GetWorkState();
    ChangeFeed::IDs units;
    for (const UID& id : changed) {
        for (const Index* index : {&state.byJob, &state.byEngine}) {
            for (const Work& work : Find(*index, id)) {
                if (const UID unit = work->work->ID(); !changed.contains(unit))
                    units.insert(unit);
            }
        }
    }
    return units;
}

void Refresh(const WorkInfo& work)
{
    FarmStatus::MarkChanged(FarmStatus::Work);
    GetWorkState().changes.Mark(work.work->ID());
    JobList::RefreshJob(work.job->ID());
    EngineList::RefreshEngine(work.engine->ID());
}

void Remove(const Work& work)
{
    WorkState& state = GetWorkState();
    Erase(state.byJob, work->job->ID(), work);
    Erase(state.byEngine, work->engine->ID(), work);
    state.units.erase(work->work->ID());
    Refresh(*work);
}

}

String WorkInfo::Name() const
{
    return work->Name();
}

String WorkInfo::Pool() const
{
    return GetPoolName(work->Pool());
}

Time WorkInfo::Elapsed(Time now) const
{
    // The master's clock can be ahead.
    return std::max(now - (start ? start : work->Created()), Time());
}

Work WorkList::FindWork(const UID& id)
{
    const auto& units = GetWorkState().units;
    const auto found = units.find(id);
    return found == units.end() ? nullptr : found->second;
}

vector<Work> WorkList::GetAllWork()
{
    vector<Work> all;
    all.reserve(GetWorkState().units.size());
    for (const auto& [id, work] : GetWorkState().units)
        all.push_back(work);
    return all;
}

vector<Work> WorkList::GetAllWorkForJob(const UID& job)
{
    return Find(GetWorkState().byJob, job);
}

vector<Work> WorkList::GetAllWorkForEngine(const UID& engine)
{
    return Find(GetWorkState().byEngine, engine);
}

size_t WorkList::GetCount()
{
    return GetWorkState().units.size();
}

size_t WorkList::GetJobCurrentCount(const UID& job)
{
    return Find(GetWorkState().byJob, job).size();
}

size_t WorkList::GetEngineCurrentCount(const UID& engine)
{
    return Find(GetWorkState().byEngine, engine).size();
}

size_t WorkList::GetActiveJobCount()
{
    size_t count = 0;
    for (const auto& [id, units] : GetWorkState().byJob)
        count += !units.front()->job->GetJob()->IsFinished();
    return count;
}

vector<UID> WorkList::WorkUnderPriority(int priority)
{
    vector<UID> ids;
    for (const auto& [id, work] : GetWorkState().units) {
        if (work->work->Priority() < priority)
            ids.push_back(id);
    }
    return ids;
}

ChangeFeed& WorkList::Changes()
{
    return GetWorkState().changes;
}

void WorkList::InsertWork(const std::shared_ptr<JobInfo>& job, const std::shared_ptr<Job>& unit,
                          const std::shared_ptr<EngineInfo>& engine)
{
    WorkState& state = GetWorkState();
    Work work = FindWork(unit->ID());
    if (work && (work->job != job || work->engine != engine)) {
        Remove(work);
        work.reset();
    }

    if (work) {
        work->work->Copy(*unit, /*withDistributor=*/false);
    } else {
        work = std::make_shared<WorkInfo>(job, unit, engine);
        state.units.emplace(unit->ID(), work);
        state.byJob[job->ID()].push_back(work);
        state.byEngine[engine->ID()].push_back(work);
    }
    work->report = state.report;
    Refresh(*work);
}

void WorkList::SetStartTime(const UID& id, Time start)
{
    const Work work = FindWork(id);
    if (!work)
        return;
    work->start = start;
    GetWorkState().changes.Mark(id);
}

void WorkList::UpdateWork(const UID& id, const String& name, const String& value)
{
    const Work work = FindWork(id);
    if (!work)
        return;
    work->work->SetParameter(name, value);
    Refresh(*work);
}

Work WorkList::RemoveWork(const UID& id)
{
    const Work work = FindWork(id);
    if (!work)
        return nullptr;
    Remove(work);
    LogInfo("Removing work: {" + id.ToString() + "} " + work->job->GetJob()->Name() + ": "
            + work->Name());
    return work;
}

void WorkList::RemoveJob(const UID& job)
{
    for (const Work& work : GetAllWorkForJob(job))
        Remove(work);
}

void WorkList::RemoveEngine(const UID& engine)
{
    for (const Work& work : GetAllWorkForEngine(engine))
        Remove(work);
}

void WorkList::UpdateFromJob(const Job& job)
{
    for (const Work& work : GetAllWorkForJob(job.ID())) {
        work->work->UpdateFromParent(job);
        Refresh(*work);
    }
}

void WorkList::UpdateFromJob(const UID& job, const String& name, const String& value)
{
    for (const Work& work : GetAllWorkForJob(job)) {
        const auto parameter = JobFactory::GetTypeParameterInfo(work->work->Type(), name);
        if (!parameter || parameter->HasNoParentUpdate())
            return;
        work->work->SetParameter(name, value);
        Refresh(*work);
    }
}

void WorkList::Clear()
{
    WorkState& state = GetWorkState();
    state.units.clear();
    state.byJob.clear();
    state.byEngine.clear();
    state.changes.MarkAll();
    FarmStatus::MarkChanged(FarmStatus::Work);
}

void WorkList::BeginReport()
{
    ++GetWorkState().report;
}

void WorkList::EndReport()
{
    for (const Work& work : GetAllWork()) {
        if (work->report != GetWorkState().report)
            RemoveWork(work->work->ID());
    }
}

}
