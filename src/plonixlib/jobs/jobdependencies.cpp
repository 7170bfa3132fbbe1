#include <plonix/jobdependencies.h>

#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/parameter.h>
#include <zelk/exception.h>

namespace plonix {

namespace {

UID Renewed(const UID& id, const map<UID, UID>& newIDs)
{
    const auto found = newIDs.find(id);
    return found == newIDs.end() ? id : found->second;
}

/// Makes the job wait for `newIDs[id]` instead of `id`. Its other dependencies stay.
void RenewDependencies(Job& job, const map<UID, UID>& newIDs)
{
    const auto idParameter = JobFactory::GetTypeParameterInfo(job.Type(), p_WaitForJobID);
    if (!idParameter || !job.Has(p_WaitForJobID))
        return;

    map<UID, Job::DependencyType> oldKinds = job.GetDependencies();
    map<UID, Job::DependencyType> renewed;
    for (const String& item : idParameter->List_Unpack(job.Get(p_WaitForJobID))) {
        if (UID id; id.FromString(item))
            renewed[Renewed(id, newIDs)] = oldKinds[id];
    }

    vector<String> ids, kinds;
    for (const auto& [id, kind] : renewed) {
        ids.push_back(id.ToString());
        kinds.push_back(std::to_string(kind));
    }
    job.Set(p_WaitForJobID, idParameter->List_Pack(ids));

    // The IDs are now in another order. A single kind applies to all of them in any order.
    const auto kindParameter = JobFactory::GetTypeParameterInfo(job.Type(), p_WaitForWholeJob);
    if (kindParameter && kindParameter->List_Unpack(job.Get(p_WaitForWholeJob)).size() > 1)
        job.Set(p_WaitForWholeJob, kindParameter->List_Pack(kinds));
}

}

void PrepareCopies(list<std::shared_ptr<Job>>& copies)
{
    // The IDs decide the order of jobs that the master receives in the same millisecond, and of those that
    // a job waits for.
    set<UID> ascending;
    while (ascending.size() < copies.size())
        ascending.insert(UID(/*generate=*/true));
    map<UID, UID> newIDs;
    for (const std::shared_ptr<Job>& copy : copies)
        newIDs[copy->ID()] = ascending.extract(ascending.begin()).value();

    for (const std::shared_ptr<Job>& copy : copies) {
        copy->SetID(newIDs[copy->ID()]);
        RenewDependencies(*copy, newIDs);
    }
    SortByDependencies(copies);
}

void CheckDependencies(const Job& job)
{
    const auto parameter = JobFactory::GetTypeParameterInfo(job.Type(), p_WaitForJobID);
    if (!parameter)
        return;
    for (const String& item : parameter->List_Unpack(job.Get(p_WaitForJobID))) {
        UID id;
        id = item; // ignores what follows an ID
        if (id.ToString() %= item)
            continue;
        Exception::Throw("Job", "CheckDependencies", Err::BadArgument,
                         "The job '" + job.Name() + "' cannot wait for \"" + item
                             + "\". Enter the IDs of jobs, separated by \""
                             + parameter->List_GetSeparator() + "\"",
                         /*osError=*/0, String::Null, LogLevel::Info);
    }
}

void SortByDependencies(list<std::shared_ptr<Job>>& jobs)
{
    struct Step {
        std::shared_ptr<Job> job;
        map<UID, Job::DependencyType> unvisited; // what the job waits for
    };

    std::multimap<UID, std::shared_ptr<Job>> unvisited;
    for (const std::shared_ptr<Job>& job : jobs)
        unvisited.emplace(job->ID(), job);

    vector<Step> path; // each job waits for the next one
    const auto visit = [&](const UID& id) {
        if (const auto node = unvisited.extract(id))
            path.push_back({node.mapped(), node.mapped()->GetDependencies()});
    };

    list<std::shared_ptr<Job>> sorted;
    for (const std::shared_ptr<Job>& job : jobs) {
        visit(job->ID());
        while (!path.empty()) {
            if (!path.back().unvisited.empty()) {
                auto& dependencies = path.back().unvisited;
                visit(dependencies.extract(dependencies.begin()).key());
                continue;
            }
            sorted.push_back(path.back().job);
            path.pop_back();
        }
    }
    jobs = std::move(sorted);
}

}
