// Disturbs a busy farm at random, and checks that every job still ends with all of its images.
//
//   PLONIX_CHAOS_SECONDS   how long the disturbances continue (60)
//   PLONIX_CHAOS_SEED      selects the jobs and the disturbances (1); the programs' own timing still
//                          varies
//
// ctest ends a test after five minutes, so start a longer run directly:
//
//   PLONIX_CHAOS_SECONDS=1800 build/debug/tests/farm/chaos_test

#include <iterator>
#include <random>
#include <thread>

#include <plonix/distributornames.h>
#include <plonix/framepattern.h>
#include <plonix/frameset.h>
#include <plonix/jobfactory.h>
#include <plonix/processnames.h>
#include <plonix/rendernames.h>
#include <zelk/format.h>

#include "farm/fixture/localfarm.h"
#include "support/files.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr int k_MaxPacketSize = 5;

unsigned long NumberFromEnvironment(const char* name, unsigned long fallback)
{
    const char* value = getenv(name);
    return value ? std::stoul(value) : fallback;
}

// The renders. Each has a directory with its scene, which lists the names of each frame's images, and
// with its mishaps. An image holds the number of its frame.

/// Stands in for Nuke, which is called with "-- SCENE FIRST,LAST".
constexpr const char* k_Renderer = R"sh(#!/bin/sh
while [ "$1" != -- ]; do shift; done
cd "${2%/*}" || exit
frame=${3%,*}
while [ $frame -le ${3#*,} ]; do
    write='printf %0200d\n' # smaller images fail their check
    # A mishap happens once, because only one process can rename it.
    if mv mishap$frame past$frame 2>/dev/null; then . ./past$frame; fi
    for name in $(cat scene); do
        image=$PWD/$(printf $name $frame)
        $write $frame >>$image
        echo "Writing $image took 0.1 seconds"
    done
    sleep 0.1
    frame=$((frame + 1))
done
)sh";

/// What the images of a frame are called.
constexpr const char* k_ImageNames[] = {
    "shot.%04d.exr",
    "comp%d.tif", // has no padding
    "sh010_v002_%04d.exr", // has other numbers
    "cam1_v2%04d.png", // has one directly before that of the frame
    "cam1.%04d.exr cam2.%04d.exr", // two images
    "beauty.%04d_left.exr beauty.%04d_right.exr",
};

constexpr const char* k_Mishaps[] = {
    "exit 3", // fails
    "kill -9 $$", // crashes
    "write=:", // writes empty images
    "exit 0", // leaves out the remaining images
};

int Between(std::mt19937& random, int low, int high)
{
    return std::uniform_int_distribution(low, high)(random);
}

const char* Choose(std::mt19937& random, std::span<const char* const> choices)
{
    return choices[Between(random, 0, static_cast<int>(choices.size()) - 1)];
}

/// Sequences begin at 1 or 1001, cross a power of ten, or have a gap.
FrameSet ChooseFrames(std::mt19937& random)
{
    static constexpr int k_First[] = {1, 8, 96, 993, 1001};
    const int first = k_First[Between(random, 0, std::size(k_First) - 1)];
    FrameSet frames;
    frames.insert(first, first + Between(random, 0, 19));
    if (frames.size() > 3 && Between(random, 1, 4) == 1)
        frames.erase(first + 2);
    return frames;
}

/// Fills the directory, and returns the values of the job.
OptionMap PrepareRender(std::mt19937& random, const Path& directory)
{
    const String names = Choose(random, k_ImageNames);
    Fill((directory / "scene").c_str(), names);

    const FrameSet frames = ChooseFrames(random);
    OptionMap values = {{p_Scene, directory / "scene"},
                        {p_Range, frames.as_string()},
                        {p_PacketSize, SFormat("%d", Between(random, 1, k_MaxPacketSize))}};
    const bool knowsNames = Between(random, 0, 1) == 1;
    if (knowsNames)
        values[p_ImageFormat] = directory / String(names).Replace(" ", ";" + directory + "/");

    // Without their names, only the other units can tell that images are missing, and a unit is accepted
    // if it leaves out some again.
    const size_t allKinds = std::size(k_Mishaps);
    size_t kinds = allKinds - (knowsNames || frames.size() > 2 * k_MaxPacketSize ? 0 : 1);
    for (int i = Between(random, 0, 2); i > 0; --i) {
        const int frame =
            *frames.item_after(Between(random, 0, static_cast<int>(frames.size()) - 1));
        Fill((directory / SFormat("mishap%d", frame)).c_str(), Choose(random, {k_Mishaps, kinds}));
        if (!knowsNames)
            kinds = allKinds - 1;
    }
    return values;
}

class Chaos {
public:
    explicit Chaos(unsigned long seed) : m_Seed(seed), m_Random(seed)
    {
        Fill(m_Renderer.c_str(), k_Renderer);
        std::filesystem::permissions(m_Renderer.c_str(), std::filesystem::perms::owner_all);
        // Lost units count as failures.
        m_Farm.Master().SetOption("Distribution", "MaxJobFailures", "-1");
        m_Farm.Master().SetOption("Distribution", "MaxTotalJobFailures", "0");
        m_Farm.StartMaster();
        EXPECT_TRUE(JobFactory::FindType("Nuke", m_Type));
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
        m_Number = Between(1, k_MaxPacketSize);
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
        FrameSet frames = FramesOf(*job);
        frames.insert(frames.tail() + 1, frames.tail() + m_Number);
        job->Set(p_Range, frames.as_string());
        if (job->IsFinished())
            job->SetStatus(JobStatus::Pending);
        EXPECT_TRUE(Client().Submit(job));
        // If the job has finished, a refusal follows, which is no answer to the next request.
        Get(m_Job);
        Client().TakeReceived();
    }

    // Jobs

    void Submit()
    {
        const int number = ++m_Counts["jobs"];
        const String name = SFormat("job%d", number);
        // Each job is drawn by itself, because their number depends on the speed of the farm.
        std::seed_seq seed{m_Seed, static_cast<unsigned long>(number)};
        std::mt19937 random(seed);
        OptionMap values = PrepareRender(random, m_Farm.Directory() / name);
        values.insert(
            {{p_Name, name}, {p_Executable, m_Renderer}, {p_CPUs, "1"}, {p_UsageLimit, "2"}});
        const std::shared_ptr<Job> job = LocalFarm::NewJob(m_Type, values);
        EXPECT_TRUE(Client().Submit(job));
        m_Jobs.push_back(job->ID());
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
        SCOPED_TRACE(job.Name().c_str());
        EXPECT_EQ(job.Status(), JobStatus::Complete);

        const Path scene = job.Get(p_Scene);
        std::istringstream names(ContentsOf(scene));
        for (std::string name; names >> name;) {
            const FramePattern images(scene.Branch() / name);
            for (const int frame : FramesOf(job)) {
                const Path image = images.Fill(frame);
                std::istringstream content(ContentsOf(image));
                EXPECT_EQ(set<int>(std::istream_iterator<int>(content), {}), set<int>{frame})
                    << image;
                ++m_Counts["images"];
            }
        }
    }

    static void ExpectAlive(const FarmProgram& program)
    {
        EXPECT_TRUE(program.IsRunning()) << program.Directory().c_str() << " has ended by itself";
    }

    int Between(int low, int high) { return test::Between(m_Random, low, high); }
    FarmClient& Client() { return m_Farm.Client(); }

    const unsigned long m_Seed;
    std::mt19937 m_Random;
    LocalFarm m_Farm;
    const Path m_Renderer = m_Farm.Directory() / "renderer";
    UID m_Type;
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

TEST(Chaos, EveryJobEndsWithAllOfItsImages)
{
    const std::chrono::seconds duration(NumberFromEnvironment("PLONIX_CHAOS_SECONDS", 60));
    const unsigned long seed = NumberFromEnvironment("PLONIX_CHAOS_SEED", 1);
    std::cout << "PLONIX_CHAOS_SEED=" << seed << '\n';

    Chaos chaos(seed);
    const auto end = Clock::now() + duration;
    while (Clock::now() < end && !HasFailure())
        chaos.Step();
    chaos.Settle();
    chaos.PrintCounts();
}

}
}
