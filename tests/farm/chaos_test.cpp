// Disturbs a busy farm at random, and checks that every job still ends with all of its frames.
//
//   PLONIX_CHAOS_SECONDS   how long the disturbances continue (60)
//   PLONIX_CHAOS_SEED      selects the disturbances (1); the programs' own timing still varies
//
// ctest ends a test after five minutes, so start a longer run directly:
//
//   PLONIX_CHAOS_SECONDS=1800 build/debug/tests/farm/chaos_test

#include <random>
#include <thread>

#include <plonix/distributornames.h>
#include <plonix/frameset.h>
#include <zelk/format.h>

#include "farm/fixture/localfarm.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

unsigned long NumberFromEnvironment(const char* name, unsigned long fallback)
{
    const char* value = getenv(name);
    return value ? std::stoul(value) : fallback;
}

class Chaos {
public:
    explicit Chaos(unsigned long seed) : m_Random(seed)
    {
        // Lost units count as failures.
        m_Farm.Master().SetOption("Distribution", "MaxJobFailures", "-1");
        m_Farm.Master().SetOption("Distribution", "MaxTypeFailures", "-1");
        m_Farm.Master().SetOption("Distribution", "MaxTotalJobFailures", "0");
        m_Farm.StartMaster();
        for (FarmProgram*& worker : m_Workers)
            worker = &m_Farm.StartWorker();
    }

    void Step()
    {
        CollectFinishedJobs();
        ASSERT_TRUE(Clock::now() - m_LastFinish < 3min) << "No job has finished for three minutes";
        while (m_Jobs.size() < k_OpenJobs)
            Submit();
        std::this_thread::sleep_for(Between(0, 500) * 1ms);

        // Drawn in every step, so that a seed gives the same sequence however fast the farm is.
        m_Worker = m_Workers[Between(0, k_Workers - 1)];
        m_Job = m_Jobs[Between(0, k_OpenJobs - 1)];
        m_Number = Between(1, 5);
        const Disturbance& disturbance = ChooseDisturbance();
        ++m_Counts[disturbance.name];
        (this->*disturbance.cause)();
    }

    /// Repairs the farm, and waits for the remaining jobs.
    void Settle()
    {
        StartWorkers();
        ResumeJobs();
        for (const UID& job : m_Jobs)
            Check(*Client().AwaitJob(job, [](const Job& now) { return now.IsFinished(); }));

        // A unit that the master never ends would occupy its worker for good.
        for (const FarmProgram* worker : m_Workers) {
            EXPECT_TRUE(WaitFor([&] { return Client().GetEngine(worker->ID())->Online(); }));
            const OptionMap wholeWorker = {{p_IncludeEngines, worker->ID().ToString()}};
            EXPECT_EQ(Client().AwaitEnd(m_Farm.SubmitScript("1", "exit 0", wholeWorker)),
                      JobStatus::Complete);
        }
    }

    void PrintCounts() const
    {
        for (const auto& [name, count] : m_Counts)
            std::cout << count << '\t' << name << '\n';
    }

private:
    static constexpr int k_Workers = 3;
    static constexpr size_t k_OpenJobs = 3;

    struct Disturbance {
        const char* name;
        int weight;
        void (Chaos::*cause)();
    };

    const Disturbance& ChooseDisturbance()
    {
        static constexpr Disturbance k_Disturbances[] = {
            {"master killed", 2, &Chaos::KillMaster},
            {"master terminated", 1, &Chaos::TerminateMaster},
            {"worker killed", 3, &Chaos::KillWorker},
            {"worker terminated", 1, &Chaos::TerminateWorker},
            {"workers started", 10, &Chaos::StartWorkers},
            {"work stopped", 4, &Chaos::StopWork},
            {"priority changed", 3, &Chaos::ChangePriority},
            {"packet size changed", 3, &Chaos::ChangePacketSize},
            {"range extended", 3, &Chaos::ExtendRange},
            {"job paused", 1, &Chaos::Pause},
            {"jobs resumed", 4, &Chaos::ResumeJobs},
        };

        vector<int> weights;
        for (const Disturbance& disturbance : k_Disturbances)
            weights.push_back(disturbance.weight);
        return k_Disturbances[std::discrete_distribution(weights.begin(), weights.end())(m_Random)];
    }

    // Disturbances

    void KillMaster()
    {
        ExpectAlive(m_Farm.Master());
        m_Farm.Master().Kill();
        RestartMaster();
    }

    void TerminateMaster()
    {
        EXPECT_EQ(m_Farm.Master().Stop(), 0);
        RestartMaster();
    }

    void RestartMaster()
    {
        std::this_thread::sleep_for((m_Number - 1) * 200ms);
        m_Farm.StartMaster();
    }

    void KillWorker()
    {
        if (m_Down.insert(m_Worker).second) {
            ExpectAlive(*m_Worker);
            m_Worker->Kill();
        }
    }

    void TerminateWorker()
    {
        if (m_Down.insert(m_Worker).second) {
            EXPECT_EQ(m_Worker->Stop(), 0);
        }
    }

    void StartWorkers()
    {
        for (FarmProgram* worker : std::exchange(m_Down, {}))
            m_Farm.StartWorker(*worker);
    }

    void StopWork()
    {
        Client().Send(StopAllWorkMsg::Create(m_Job, JobStatus::UserAborted, "Chaos"));
    }
    void ChangePriority()
    {
        Client().SetParameter(m_Job, p_Priority, SFormat("%d", 10 * m_Number));
    }
    void ChangePacketSize() { Client().SetParameter(m_Job, p_PacketSize, SFormat("%d", m_Number)); }
    void Pause() { SetStatus(m_Job, JobStatus::Paused); }

    void ResumeJobs()
    {
        for (const UID& job : m_Jobs) {
            if (Get(job)->IsPaused())
                SetStatus(job, JobStatus::Pending);
        }
    }

    /// Sends the whole job, as an editor does that was opened a moment ago.
    void ExtendRange()
    {
        const std::shared_ptr<Job> job = Get(m_Job);
        std::this_thread::sleep_for(m_Number * 100ms);
        job->Set(p_Range, SFormat("1-%d", FramesOf(*job).tail() + m_Number));
        if (job->IsFinished())
            job->SetStatus(JobStatus::Pending);
        EXPECT_TRUE(Client().Submit(job));
    }

    // Jobs

    void Submit()
    {
        const int number = ++m_Counts["jobs"];
        const String name = SFormat("job%d", number);
        const String script = SFormat("sleep %g; ", 0.1 * (1 + number % 9))
            + "frames $(SubRange.Start) $(SubRange.End) append " + m_Farm.Directory() / name
            + " {frame}";
        m_Jobs.push_back(m_Farm.SubmitScript(
            SFormat("1-%d", 1 + number * 7 % 20), script,
            {{p_Name, name}, {p_PacketSize, "1"}, {p_CPUs, "1"}, {p_UsageLimit, "2"}}));
    }

    std::shared_ptr<Job> Get(const UID& id)
    {
        const std::shared_ptr<Job> job = Client().GetJob(id);
        if (!job)
            throw std::runtime_error(("The master has lost the job " + id.ToString()).c_str());
        return job;
    }

    void SetStatus(const UID& job, int status)
    {
        Client().SetParameter(job, p_Status, SFormat("%d", status));
    }

    void CollectFinishedJobs()
    {
        std::erase_if(m_Jobs, [this](const UID& id) {
            const std::shared_ptr<Job> job = Get(id);
            if (!job->IsFinished())
                return false;

            m_LastFinish = Clock::now();
            Check(*job);
            Client().Send(DeleteJobMsg::Create(id));
            return true;
        });
    }

    /// An edit just before a crash can be lost, so the job's own range counts.
    static FrameSet FramesOf(const Job& job)
    {
        FrameSet frames;
        frames.InsertRanges(job.Get(p_Range));
        return frames;
    }

    void Check(const Job& job)
    {
        FrameSet missing = FramesOf(job);
        m_Counts["frames"] += static_cast<int>(missing.size());
        std::istringstream rendered(ContentsOf(m_Farm.Directory() / job.Name()));
        for (int frame; rendered >> frame; ++m_Counts["frames rendered"])
            missing.erase(frame);

        EXPECT_EQ(job.Status(), JobStatus::Complete) << job.Name().c_str();
        EXPECT_EQ(missing.as_string(), "")
            << "These frames of " << job.Name().c_str() << " were never rendered";
    }

    static void ExpectAlive(const FarmProgram& program)
    {
        EXPECT_TRUE(program.IsRunning()) << program.Directory().c_str() << " has ended by itself";
    }

    int Between(int low, int high) { return std::uniform_int_distribution(low, high)(m_Random); }
    FarmClient& Client() { return m_Farm.Client(); }

    std::mt19937 m_Random;
    LocalFarm m_Farm;
    FarmProgram* m_Workers[k_Workers];
    set<FarmProgram*> m_Down;
    vector<UID> m_Jobs; // not yet seen finished
    Clock::time_point m_LastFinish = Clock::now();
    map<std::string, int> m_Counts;

    // The subjects of the current step.
    FarmProgram* m_Worker = nullptr;
    UID m_Job;
    int m_Number = 0;
};

TEST(Chaos, EveryJobEndsWithAllOfItsFrames)
{
    const std::chrono::seconds duration(NumberFromEnvironment("PLONIX_CHAOS_SECONDS", 60));
    const unsigned long seed = NumberFromEnvironment("PLONIX_CHAOS_SEED", 1);
    SCOPED_TRACE("PLONIX_CHAOS_SEED=" + std::to_string(seed));

    Chaos chaos(seed);
    const auto end = Clock::now() + duration;
    while (Clock::now() < end && !HasFailure())
        chaos.Step();
    chaos.Settle();
    chaos.PrintCounts();
}

}
}
