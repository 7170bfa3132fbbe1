#include <plonix/singledistributor.h>

#include <plonix/engine.h>

#include "distributors/units.h"

namespace plonix {

std::shared_ptr<Job> SingleDistributor::GetNextChildJob(Job& job, const Engine& engine)
{
    if (!WorkAvailable(job))
        return nullptr;

    const std::shared_ptr<Job> unit = NewUnit(job);
    unit->SetName(engine.Name() + ": " + job.Name());
    job.SetStatus(JobStatus::InProgress);
    return unit;
}

bool SingleDistributor::ChildJobStarted(Job& job, const Job&, const Engine&)
{
    if (!WorkAvailable(job))
        return false;

    if (!job.IsPaused())
        job.SetStatus(JobStatus::InProgress);
    return true;
}

String SingleDistributor::ChildJobFinished(Job& job, const Job& unit)
{
    if (unit.IsFinished() && !unit.IsFailed())
        job.SetStatus(JobStatus::Complete);
    else if (!job.IsPaused() && !job.IsFinished())
        job.SetStatus(JobStatus::Pending);
    return {};
}

bool SingleDistributor::HasBegun(const Job& job) const
{
    const int status = job.Status();
    return job.IsStarted(status) || status == JobStatus::Complete;
}

bool SingleDistributor::WorkAvailable(const Job& job) const
{
    const int status = job.Status();
    return !job.IsStarted(status) && !job.IsFinished(status);
}

float SingleDistributor::PercentDone(const Job& job) const
{
    return job.IsFinished() ? 100 : 0;
}

String SingleDistributor::ReportStatus(const Job& job) const
{
    return "Single job: " + job.StatusAsString();
}

bool SingleDistributor::ConvertChildToParent(Job& job, const Job& unit)
{
    job.Copy(unit, /*withDistributor=*/true);
    job.SetID(UID(true));
    job.SetParent(UID::Null);
    job.SetName(unit.Name().RightFirst(": "));
    return true;
}

}
