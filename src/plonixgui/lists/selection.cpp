#include "lists/selection.h"

#include <plonix/job.h>

#include "farm/engineinfo.h"
#include "farm/enginelist.h"
#include "farm/jobinfo.h"
#include "farm/joblist.h"
#include "farm/mastersettings.h"
#include "farm/worklist.h"
#include "lists/listctrlbase.h"

namespace plonix {
namespace {

/// The selected IDs of each kind while there is a SelectionHold.
map<ListKind, vector<UID>>& Held()
{
    static auto& held = *new map<ListKind, vector<UID>>;
    return held;
}

vector<UID> GetSelected(ListKind kind)
{
    if (const auto held = Held().find(kind); held != Held().end())
        return held->second;

    vector<UID> selected;
    for (const ListCtrlBase* list : ListCtrlBase::All()) {
        if (list->Kind() == kind) {
            const set<UID>& ids = list->GetSelectedIDs();
            selected.insert(selected.end(), ids.begin(), ids.end());
        }
    }
    return selected;
}

/// Calls `operation` for the selected IDs of all lists of a kind, until it returns false.
void VisitSelected(ListKind kind, const std::function<bool(const UID&)>& operation)
{
    // The operation may open and close windows with lists.
    for (const UID& id : GetSelected(kind)) {
        if (!operation(id))
            return;
    }
}

bool AnySelected(ListKind kind)
{
    return std::ranges::any_of(ListCtrlBase::All(), [&](const ListCtrlBase* list) {
        return list->Kind() == kind && list->HasSelection();
    });
}

bool Includes(JobChoice choice, const Job& job)
{
    switch (choice) {
    case JobChoice::Changeable: return MayChangeJob(job);
    case JobChoice::Unfinished: return MayChangeJob(job) && !job.IsFinished();
    default: return true;
    }
}

}

SelectionHold::SelectionHold() : m_IsFirst(Held().empty())
{
    if (!m_IsFirst)
        return;
    for (const ListKind kind : {ListKind::Engines, ListKind::Jobs, ListKind::Work})
        Held().emplace(kind, GetSelected(kind));
}

SelectionHold::~SelectionHold()
{
    if (m_IsFirst)
        Held().clear();
}

void OperateOnJobs(JobChoice choice,
                   const std::function<void(const std::shared_ptr<JobInfo>&)>& operation)
{
    VisitSelected(ListKind::Jobs, [&](const UID& id) {
        const std::shared_ptr<JobInfo> job = JobList::FindJobInfo(id);
        if (job && Includes(choice, *job->GetJob()))
            operation(job);
        return true;
    });
}

void OperateOnEngines(const std::function<void(const std::shared_ptr<EngineInfo>&)>& operation)
{
    VisitSelected(ListKind::Engines, [&](const UID& id) {
        if (const std::shared_ptr<EngineInfo> engine = EngineList::FindEngine(id))
            operation(engine);
        return true;
    });
}

void OperateOnWork(const std::function<void(const std::shared_ptr<WorkInfo>&)>& operation)
{
    VisitSelected(ListKind::Work, [&](const UID& id) {
        if (const std::shared_ptr<WorkInfo> work = WorkList::FindWork(id))
            operation(work);
        return true;
    });
}

std::shared_ptr<JobInfo> FindSelectedJob(const std::function<bool(const JobInfo&)>& condition)
{
    std::shared_ptr<JobInfo> found;
    VisitSelected(ListKind::Jobs, [&](const UID& id) {
        const std::shared_ptr<JobInfo> job = JobList::FindJobInfo(id);
        if (job && condition(*job))
            found = job;
        return !found;
    });
    return found;
}

std::shared_ptr<EngineInfo>
FindSelectedEngine(const std::function<bool(const EngineInfo&)>& condition)
{
    std::shared_ptr<EngineInfo> found;
    VisitSelected(ListKind::Engines, [&](const UID& id) {
        const std::shared_ptr<EngineInfo> engine = EngineList::FindEngine(id);
        if (engine && condition(*engine))
            found = engine;
        return !found;
    });
    return found;
}

bool AnyJobSelected()
{
    return AnySelected(ListKind::Jobs);
}

bool AnyEngineSelected()
{
    return AnySelected(ListKind::Engines);
}

bool AnyWorkSelected()
{
    return AnySelected(ListKind::Work);
}

bool AnyOnlineEngineSelected()
{
    return FindSelectedEngine([](const EngineInfo& engine) { return engine.Online(); }) != nullptr;
}

bool AnyOfflineEngineSelected()
{
    return FindSelectedEngine([](const EngineInfo& engine) { return !engine.Online(); }) != nullptr;
}

}
