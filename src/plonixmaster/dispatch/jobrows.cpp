#include "dispatch/jobrows.h"

#include <plonix/distributionoptions.h>
#include <plonix/failures.h>
#include <plonix/jobfactory.h>
#include <plonix/product.h>
#include <zelk/calltrace.h>

#include "farm/farm.h"

namespace plonix {

JobRow::JobRow(std::shared_ptr<const JobEntry> entry) : entry(std::move(entry)) {}

void JobRow::Update()
{
    std::shared_ptr<const Job> published = entry->Published();
    if (published == job)
        return;

    // Most publications change only the progress.
    const auto previous = std::exchange(job, std::move(published));
    if (!previous || !previous->GetValues().SharesStorageWith(job->GetValues()))
        ReadValues();
    for (Dependency& dependency : dependencies)
        dependency = {dependency.id, dependency.type, nullptr};
}

void JobRow::ReadValues()
{
    id = job->ID();
    type = job->Type();
    pool = job->Pool();
    created = job->Created();
    startAfter = job->StartAfter();
    paused = job->IsPaused();
    finished = job->IsFinished();
    priority = job->Priority();
    hasOwnBoost = !job->Get(p_PriorityBoost).Empty(); // no product has such a parameter
    failureLimit = job->FailureLimit();
    usageLimit = job->UsageLimit();
    needs = Needs::Of(*job);
    stagger = {job->StaggerCount(), job->StaggerStart(), job->StaggerMode(),
               StaggerSettings::Source::Job, id};
    creator = job->Creator();
    excludeEngines = job->ExcludeEngines();
    includeEngines = job->IncludeEngines();

    dependencies.clear();
    for (const auto& [other, kind] : job->GetDependencies())
        dependencies.push_back({other, kind, nullptr});
}

bool JobRow::IsWaitingForAnother(const Jobs& jobs)
{
    for (Dependency& dependency : dependencies) {
        std::shared_ptr<const Job> other = jobs.FindPublished(dependency.id);
        // A job need not be published after the end of its last unit, so this is asked every time.
        if (!other || other->HasEnded())
            continue;

        if (other != dependency.seen) {
            dependency.blocks = dependency.type == Job::k_WholeJob
                || job->GetDistributor().MustWaitForJob(*job, *other);
            dependency.seen = std::move(other);
        }
        if (dependency.blocks)
            return true;
    }
    return false;
}

JobFailures GetFailures(const Farm& farm, const UID& job, int ownLimit)
{
    const auto [failures, nextTry] = farm.failureStreaks.Find(job);
    if (ownLimit == -1)
        return {failures, Distribution()->maxTotalJobFailures, nextTry};
    return {ownLimit > 0 ? Failures::JobFailureCount(job) : 0, ownLimit, nextTry};
}

bool JobRows::ProductsChanged() const
{
    return std::ranges::any_of(m_Products, [](const auto& product) {
        return JobFactory::GetProduct(product.first) != product.second;
    });
}

void JobRows::Refresh(const Jobs& jobs, const DistributionOptions& options)
{
    _CallEntry here;

    if (ProductsChanged())
        *this = {};
    const uint64 changeCount = jobs.ChangeCount();
    if (changeCount == m_ChangeCount && options.ignorePoolPriority == m_IgnorePoolPriority)
        return;

    m_IgnorePoolPriority = options.ignorePoolPriority;
    m_ChangeCount = changeCount;
    m_Lists.clear();
    auto previous = std::exchange(m_Rows, {});
    m_Rows.reserve(previous.size());

    for (int queue : {Product::GeneralPurpose, Product::LargeFileTransfer, Product::Maintenance}) {
        for (const auto& entry : jobs.GetJobsForPool(UID::Full, queue)) {
            m_Rows.insert(previous.extract(entry.get()));
            JobRow& row = m_Rows.try_emplace(entry.get(), entry).first->second;
            row.Update();
            m_Lists[{m_IgnorePoolPriority ? UID::Full : row.pool, queue}].push_back(&row);
            if (!m_Products.contains(row.type))
                m_Products[row.type] = JobFactory::GetProduct(row.type);
        }
    }
}

}
