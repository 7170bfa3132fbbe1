#pragma once

#include <plonix/job.h>

namespace plonix {

/// Runs a whole job as one unit of work.
///
/// Its only state is the job's status, so any number of jobs and threads can share one instance.
class SingleDistributor : public Job::Distributor {
public:
    std::shared_ptr<Job> GetNextChildJob(Job& job, const Engine& engine) override;
    bool ChildJobStarted(Job& job, const Job& unit, const Engine& engine) override;
    String ChildJobFinished(Job& job, const Job& unit) override;

    bool HasBegun(const Job& job) const override;
    bool WorkAvailable(const Job& job) const override;
    float PercentDone(const Job& job) const override;
    String ReportStatus(const Job& job) const override;

    void PackStatus(const Job&, OutStream&) const override {}
    void UnpackStatus(Job&, InStream&, unsigned int) override {}
    bool ConvertChildToParent(Job& job, const Job& unit) override;
};

}
