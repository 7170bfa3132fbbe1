// One dispatch pass over 1,200 engines and 10,000 jobs, in the states in which it sends nothing and
// therefore looks at the most. A job changes before each pass, as on a busy farm.

#include <benchmark/benchmark.h>

#include <plonix/clientmessages.h>
#include <plonix/distributionoptions.h>
#include <plonix/distributornames.h>
#include <plonix/plonixapp.h>
#include <plonix/sequencedistributor.h>
#include <zelk/format.h>

#include "../tests/plonixlib/testjobs.h"
#include "farmqueries.h"
#include "installhandlers.h"

namespace {

using namespace plonix;
using namespace std::chrono_literals;

constexpr int k_Engines = 1'200;
constexpr int k_Cores = 8;
constexpr int k_Jobs = 10'000;

/// Every client is connected, and messages go nowhere.
class SilentHost : public Host {
public:
    Client FindClient(const UID&) const override { return m_Client; }
    bool IsClientAlive(const UID&) const override { return true; }
    void SendTo(const Client&, const std::shared_ptr<Message>&) override {}
    void SendToAll(const std::shared_ptr<Message>&, Audience) override {}
    void SendToPrimary(const std::shared_ptr<Message>&) override {}
    bool IsRunning() const override { return true; }
    void RequestStop() override {}
    void RequestStopAfterLastClient() override {}
    void RequestResignation() override {}

private:
    const Client m_Client = CreateMessage<ClientConnectMsg>();
};

class LargeFarm : public FarmQueries<AppQueries> {
public:
    LargeFarm()
    {
        PlonixApp::GetOptions().ClearAll();
        m_JobType = InstallProduct();
        m_Farm = std::make_unique<Farm>(m_Host, Database(Path(), Database::Persistence::Off));
        InstallHandlers(*m_Farm);
        m_Farm->role = Role::Dispatching;
        m_Farm->defaultEngine.Load();
        for (int i = 0; i < k_Engines; ++i)
            AddEngine();
    }

    ~LargeFarm() override { m_Farm.reset(); }

    UID AddJobs(int count, OptionMap values)
    {
        values.insert({{p_Name, "Job"}, {p_Range, "1-100"}, {p_PacketSize, "1"}, {p_CPUs, "1"}});
        for (int i = 0; i < count; ++i) {
            values[p_Priority] = SFormat("%d", 1 + i % 100);
            const auto job = test::NewJob(m_JobType, values);
            m_LastJob = job->ID();
            m_Farm->jobs.InsertNew(job).Unlock();
        }
        return m_LastJob;
    }

    /// Moves the jobs that are added later to a product that every engine has disabled.
    void UseDisabledProduct()
    {
        m_JobType = InstallProduct();
        for (const auto& engine : m_Farm->engines.GetAllEngines())
            engine->DisableProducts({m_JobType});
    }

    /// Lets every job wait for its next try.
    void FailEverywhere()
    {
        const UID engine = m_Farm->engines.GetAllEngines().front()->ID();
        const TimePoint now = SteadyClock::now();
        for (const UID& id : m_Farm->jobs.GetAllJobs()) {
            const auto unit = test::NewUnit(*m_Farm->jobs.FindPublished(id));
            for (const Duration age : {4h, 3h, 2h, 1h, 0h})
                m_Farm->failureStreaks.UnitFailed(*unit, engine, now - age, now - age);
        }
    }

    /// Times the passes that follow the first, which must start `units` units.
    void Measure(benchmark::State& state, size_t units)
    {
        m_Farm->dispatcher.ProcessJobs(Moment::Now());
        for (auto _ : state) {
            m_Farm->jobs.FindAndLock(m_LastJob).Publish();
            m_Farm->dispatcher.ProcessJobs(Moment::Now());
        }
        if (m_Farm->work.GetAll().size() != units || (units == 0 && !StartsAPlainJob()))
            state.SkipWithError("the farm is not in the intended state");
    }

private:
    static UID InstallProduct()
    {
        const auto product = test::NewProduct<test::JobWith<SequenceDistributor>>();
        SequenceDistributor::FillProduct(*product);
        JobFactory::InstallProduct(product);
        return product->GetType();
    }

    /// Shows that the engines were not simply unfit for work.
    bool StartsAPlainJob()
    {
        m_JobType = InstallProduct();
        const UID job = AddJobs(1, {});
        m_Farm->dispatcher.ProcessJobs(Moment::Now());
        return m_Farm->work.OutstandingOfJob(job) > 0;
    }

    void AddEngine()
    {
        Engine values;
        values.SetID(UID(true));
        values.SetMaxCores(k_Cores);
        values.SetRAM(16'000);
        const auto engine = m_Farm->engines.FindOrInsert(values).first;
        engine->SetStatus(Engine::k_Online);
        m_Farm->engines.Save(engine);
    }

    SilentHost m_Host;
    UID m_JobType;
    UID m_LastJob;
    Registration m_Registration{*this};
};

void AllEnginesFull(benchmark::State& state)
{
    LargeFarm farm;
    farm.AddJobs(k_Jobs, {});
    farm.Measure(state, k_Engines * k_Cores);
}

void AllJobsWaitForATime(benchmark::State& state)
{
    LargeFarm farm;
    const Time tomorrow = Time::CurrentTime() + std::chrono::days(1);
    farm.AddJobs(k_Jobs, {{p_StartAfter, SFormat("%lld", tomorrow.TotalMilliseconds())}});
    farm.Measure(state, 0);
}

void AllJobsWaitForAJob(benchmark::State& state)
{
    LargeFarm farm;
    const UID paused = farm.AddJobs(1, {{p_Status, "-1"}});
    farm.AddJobs(k_Jobs, {{p_WaitForJobID, paused.ToString()}});
    farm.Measure(state, 0);
}

void NoJobFits(benchmark::State& state, const char* resource, const char* amount)
{
    LargeFarm farm;
    farm.AddJobs(k_Jobs, {{resource, amount}});
    farm.Measure(state, 0);
}

void NoJobFitsByProduct(benchmark::State& state)
{
    LargeFarm farm;
    farm.UseDisabledProduct();
    farm.AddJobs(k_Jobs, {});
    farm.Measure(state, 0);
}

/// Unless pool priority is ignored, engines never see the jobs of other pools.
void NoJobFitsByPool(benchmark::State& state)
{
    LargeFarm farm;
    PlonixApp::GetOptions().SetValue(o_Distribution, "IgnorePoolPriority", true);
    farm.AddJobs(k_Jobs, {{p_Pool, UID(true).ToString()}});
    farm.Measure(state, 0);
}

void UserLimitReached(benchmark::State& state)
{
    LargeFarm farm;
    PlonixApp::GetOptions().SetValue(o_Distribution, "UserLimits", String("ada=10"));
    farm.AddJobs(k_Jobs, {{p_Creator, "ada"}});
    farm.Measure(state, 10);
}

void AllJobsFail(benchmark::State& state)
{
    LargeFarm farm;
    farm.AddJobs(k_Jobs, {});
    farm.FailEverywhere();
    farm.Measure(state, 0);
}

BENCHMARK(AllEnginesFull)->Unit(benchmark::kMillisecond);
BENCHMARK(AllJobsWaitForATime)->Unit(benchmark::kMillisecond);
BENCHMARK(AllJobsWaitForAJob)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(NoJobFits, cores, p_CPUs, "16")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(NoJobFits, memory, p_RAM, "64000")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(NoJobFits, gpus, p_GPUs, "4")->Unit(benchmark::kMillisecond);
BENCHMARK(NoJobFitsByProduct)->Unit(benchmark::kMillisecond);
BENCHMARK(NoJobFitsByPool)->Unit(benchmark::kMillisecond);
BENCHMARK(UserLimitReached)->Unit(benchmark::kMillisecond);
BENCHMARK(AllJobsFail)->Unit(benchmark::kMillisecond);

}

BENCHMARK_MAIN();
