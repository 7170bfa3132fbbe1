#pragma once

#include <span>
#include <typeinfo>

#include <plonix/appqueries.h>
#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/parameterrows.h>
#include <plonix/product.h>

/// Products and jobs for tests:
///
///     const auto job = test::NewJob({{.name = "Scene"}}, {{"Scene", "a.scene"}, {"Priority", "7"}});
///     const UID type = test::InstallProduct<test::JobWith<MyDistributor>>(k_Rows);
namespace test {

using namespace plonix;

/// A distributor that never hands out a unit.
class IdleDistributor : public Job::Distributor {
public:
    std::shared_ptr<Job> GetNextChildJob(Job&, const Engine&) override { return nullptr; }
    bool ChildJobStarted(Job&, const Job&, const Engine&) override { return true; }
    String ChildJobFinished(Job&, const Job&) override { return {}; }
    bool HasBegun(const Job&) const override { return false; }
    bool WorkAvailable(const Job& job) const override { return !job.IsFinished(); }
    float PercentDone(const Job& job) const override { return job.IsFinished() ? 100 : 0; }
    String ReportStatus(const Job&) const override { return "Idle"; }
    void PackStatus(const Job&, OutStream&) const override {}
    void UnpackStatus(Job&, InStream&, unsigned int) override {}
};

/// A job class whose units complete at once.
template <class DistributorType>
class JobWith : public Job {
public:
    int Execute() override { return JobStatus::Complete; }
    void Interrupt(int) override {}

    DistributorType distributor;

protected:
    Distributor& DoGetDistributor() override { return distributor; }
};

using TestJob = JobWith<IdleDistributor>;

/// Returns a product with a new type and the standard parameters, whose job class is installed.
template <class JobType = TestJob>
std::shared_ptr<Product> NewProduct(const String& name = "Test Product")
{
    const String className = typeid(JobType).name();
    JobFactory::InstallClass(className, [](const UID&) { return std::make_shared<JobType>(); });

    auto product = std::make_shared<Product>(className, UID(/*generate=*/true));
    product->SetName(name);
    Job::FillProduct(*product);
    return product;
}

/// Installs a new product that has `rows` after the standard parameters, and returns its type.
template <class JobType = TestJob>
UID InstallProduct(std::span<const ParameterRow> rows = {}, const String& name = "Test Product")
{
    const auto product = NewProduct<JobType>(name);
    AddRows(*product, rows);
    JobFactory::InstallProduct(product);
    return product->GetType();
}

/// Stores `values` as they are, without set handlers.
inline std::shared_ptr<Job> NewJob(const UID& type, const OptionMap& values = {})
{
    std::shared_ptr<Job> job = JobFactory::CreateJob(type);
    for (const auto& [name, value] : values)
        job->Set(name, value);
    return job;
}

/// Returns a job of a product of its own.
inline std::shared_ptr<Job> NewJob(std::initializer_list<ParameterRow> rows = {},
                                   const OptionMap& values = {})
{
    return NewJob(InstallProduct(rows), values);
}

/// Returns an assigned unit of work of `job`, without asking its distributor.
inline std::shared_ptr<Job> NewUnit(const Job& job, const String& name = "Unit")
{
    std::shared_ptr<Job> unit = SDuplicateJob(job, /*copyDistributor=*/false);
    unit->SetID(UID(/*generate=*/true));
    unit->SetParent(job.ID());
    unit->SetName(name);
    unit->SetStatus(JobStatus::Assigned);
    return unit;
}

/// Answers the library's questions about the program for as long as it exists. Set it up before
/// other threads ask.
struct FakeProgram : AppQueries {
    enum Role { k_Client, k_Master, k_Mirror, k_Engine };

    explicit FakeProgram(Role role = k_Client) : role(role) {}

    bool IsMasterComponentProcess() const override { return IsTheMaster() || IsAMirror(); }
    bool IsTheMaster() const override { return role == k_Master; }
    bool IsAMirror() const override { return role == k_Mirror; }
    bool IsAnEngine() const override { return role == k_Engine; }

    std::shared_ptr<Job> GetJobByID(const UID& id) const override
    {
        const auto found = jobs.find(id);
        return found == jobs.end() ? nullptr : found->second;
    }

    void Add(const std::shared_ptr<Job>& job) { jobs[job->ID()] = job; }

    Role role;
    map<UID, std::shared_ptr<Job>> jobs;
    Registration registration{*this};
};

}
