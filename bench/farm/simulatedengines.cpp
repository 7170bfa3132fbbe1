// The workloads in which the master is the bottleneck, because its engines answer at once.

#include <random>

#include "baremaster.h"
#include "jobs.h"
#include "measuring.h"
#include "workloads.h"

namespace bench {
namespace {

constexpr size_t k_Engines = 1'200;
constexpr size_t k_JobFrames = 100'000;

double AllowedMegabytes(size_t engines)
{
    return 20 + 0.2 * engines;
}

void AwaitUnits(const Swarm& swarm, size_t units)
{
    // The timeout applies to each step, so that only a farm that stands still fails.
    for (size_t done = 0; (done = swarm.FinishedUnits()) < units;) {
        if (!WaitFor([&] { return swarm.FinishedUnits() > done; }))
            throw std::runtime_error("The units do not finish");
    }
}

void AwaitDeletion(LocalFarm& farm, const UID& job)
{
    if (!WaitFor([&] { return !farm.Client().GetJob(job); }))
        throw std::runtime_error("A job is not deleted");
}

/// Returns the units a second after all slots have been used once, and before the job's `units`
/// run out.
double SteadyRate(const Swarm& engines, size_t units)
{
    // Includes what the master does only every ten seconds, such as saving the engines.
    constexpr Seconds k_Longest = 12s;

    AwaitUnits(engines, engines.Size() * Swarm::k_Slots);
    const size_t first = engines.FinishedUnits();
    const Clock::time_point start = Clock::now();
    while (Clock::now() < start + k_Longest && engines.FinishedUnits() < units * 9 / 10)
        std::this_thread::sleep_for(5ms);
    return (engines.FinishedUnits() - first) / Seconds(Clock::now() - start).count();
}

struct Throughput {
    double rate;
    Seconds cpuPerUnit;
    Traffic traffic;

    String Describe() const
    {
        return SFormat("%.0f units/s, %.0f us of CPU", rate, cpuPerUnit / 1us);
    }
};

/// Runs a job, which is left unfinished, on the connected engines.
Throughput RunJob(LocalFarm& farm, const Swarm& engines, const std::shared_ptr<Job>& job)
{
    job->SetPriority(50);
    const auto submission = JobMsg::Create(job);
    submission->m_WithStatus = true;

    const Usage before(farm.Master());
    farm.Client().Send(submission);
    const double rate = SteadyRate(engines, k_JobFrames);
    return {rate, (Usage(farm.Master()).cpu - before.cpu) / engines.FinishedUnits(),
            engines.Received()};
}

Throughput RunOnNewEngines(LocalFarm& farm, const std::shared_ptr<Job>& job,
                           size_t count = k_Engines)
{
    const Swarm engines(farm.Address(), Swarm::Kind::Engine, count);
    const Throughput result = RunJob(farm, engines, job);
    farm.Master().Kill();
    return result;
}

/// Also prints the master's memory.
Throughput RunPlainJob()
{
    LocalFarm farm;
    FarmProgram& master = farm.StartMaster();
    const Swarm engines(farm.Address(), Swarm::Kind::Engine, k_Engines);
    const std::shared_ptr<Job> job = NewJob(Frames(k_JobFrames));
    const Throughput result = RunJob(farm, engines, job);
    const Usage busy(master);
    farm.Client().Send(DeleteJobMsg::Create(job->ID()));
    AwaitDeletion(farm, job->ID());

    const double megabytes = SettledMegabytes(master);
    Print({.workload = "master's memory, 1,200 engines, job deleted",
           .target = SFormat("%.0f MB", AllowedMegabytes(k_Engines)),
           .result = SFormat("%.0f MB", megabytes),
           .baseline =
               SFormat("with the job %.0f MB, peak %.0f MB", busy.megabytes, busy.peakMegabytes),
           .met = megabytes <= AllowedMegabytes(k_Engines)});
    master.Kill();
    return result;
}

double BareRate(const Traffic& traffic, size_t count)
{
    constexpr size_t k_BareUnits = 10 * k_JobFrames;

    BareMaster master(traffic, {});
    const Swarm engines(master.Address(), Swarm::Kind::BareEngine, count);
    master.Start(k_BareUnits);
    return SteadyRate(engines, k_BareUnits);
}

/// Half of the jobs wait for their turn. The others would come first, but wait for a time.
Throughput RunBehindWaitingJobs()
{
    LocalFarm farm;
    farm.StartMaster();
    const Time tomorrow = Time::CurrentTime() + std::chrono::days(1);
    const UID delayed =
        Submit(farm, Frames(100),
               {{p_Priority, "90"}, {p_StartAfter, SFormat("%lld", tomorrow.TotalMilliseconds())}});
    // The first of them runs while the engines connect, and must not finish.
    const UID queued = Submit(farm, Frames(10 * k_JobFrames), {{p_Priority, "10"}});
    farm.Master().Stop();
    const UID copies[] = {StoreCopies(farm, delayed, 4'999), StoreCopies(farm, queued, 4'999)};
    farm.StartMaster();
    if (!farm.Client().GetJob(copies[0]) || !farm.Client().GetJob(copies[1]))
        throw std::runtime_error("The waiting jobs were not loaded");
    return RunOnNewEngines(farm, NewJob(Frames(k_JobFrames)));
}

/// One of every two frames of a plain range has already been rendered.
Throughput RunScatteredRemainder()
{
    LocalFarm farm;
    farm.StartMaster();
    const std::shared_ptr<Job> job = NewJob(Frames(2 * k_JobFrames));
    std::mt19937 random;
    for (size_t pair = 0; pair < k_JobFrames; ++pair)
        job->SetParameter(p_WorkFinished, SFormat("%zu", 2 * pair + 1 + random() % 2));
    if (job->PercentDone() != 50)
        throw std::runtime_error("The job's frames are not scattered");
    return RunOnNewEngines(farm, job);
}

/// Every unit carries its job's range, so 1,200 engines would have gigabytes on their way.
void MeasureScatteredRange()
{
    constexpr size_t k_FewEngines = 4;
    const auto run = [](const String& range) {
        LocalFarm farm;
        farm.StartMaster();
        return RunOnNewEngines(farm, NewJob(range), k_FewEngines);
    };

    std::mt19937 random;
    String range = "1";
    for (size_t count = 1, frame = 1; count < k_JobFrames; ++count)
        range += SFormat(",%zu", frame += 2 + random() % 5);

    const Throughput plain = run(Frames(k_JobFrames));
    const Throughput listed = run(range);
    Print({.workload = "4 engines, those frames listed in the range",
           .target = "80 % of a plain range",
           .result = listed.Describe(),
           .baseline = SFormat("%.0f %%; ZeroMQ: %.0f units/s", 100 * listed.rate / plain.rate,
                               BareRate(listed.traffic, k_FewEngines)),
           .met = listed.rate >= 0.8 * plain.rate});
}

void PrintVariant(const String& workload, const Throughput& variant, const Throughput& plain)
{
    Print({.workload = workload,
           .target = "80 % of that",
           .result = variant.Describe(),
           .baseline = SFormat("%.0f %% of that", 100 * variant.rate / plain.rate),
           .met = variant.rate >= 0.8 * plain.rate});
}

struct FanOut {
    double framesPerSecond;
    Traffic toEngines;
    Traffic toFollowers;
    size_t lost;
};

constexpr size_t k_Followers = 100;
constexpr size_t k_FollowedUnits = 2'000;

/// Every follower must have received as many messages of each type as any other, and one of each
/// report for every unit.
size_t CountLost(vector<Traffic> followers)
{
    map<UID, size_t> expected;
    for (const UID& type : {AssignedWorkMsg::TYPE(), StartedWorkMsg::TYPE()})
        expected[type] = k_FollowedUnits;
    for (const Traffic& traffic : followers) {
        for (const auto& [type, volume] : traffic)
            expected[type] = std::max(expected[type], volume.frames);
    }
    expected.erase(KeepAliveMsg::TYPE()); // these answer each follower's own

    size_t lost = 0;
    for (Traffic& traffic : followers) {
        for (const auto& [type, frames] : expected)
            lost += frames - traffic[type].frames;
    }
    return lost;
}

FanOut RunFollowers(const MasterAddress& master, Swarm::Kind engineKind, std::invocable auto start)
{
    const Swarm engines(master, engineKind, 100);
    const Swarm followers(master, Swarm::Kind::Follower, k_Followers);
    const Seconds time = TimeOf([&] {
        start();
        AwaitUnits(followers, k_Followers * k_FollowedUnits);
    });

    FanOut result{0, engines.Received(), followers.Received(), 0};
    for (const auto& [type, volume] : result.toFollowers)
        result.framesPerSecond += volume.frames / time.count();

    std::this_thread::sleep_for(1s); // for the messages about the end of the job
    result.lost = CountLost(followers.ReceivedByEach());
    return result;
}

void MeasureEnduranceOf(size_t count, size_t units)
{
    constexpr size_t k_Jobs = 100;

    LocalFarm farm;
    const FarmProgram& master = farm.StartMaster();
    const Swarm engines(farm.Address(), Swarm::Kind::Engine, count);
    const auto megabytesAfter = [&](size_t jobs) {
        for (size_t i = 0; i < jobs; ++i) {
            const UID job =
                Submit(farm, Frames(units / k_Jobs), {{p_FinishDisposition, "1"}}); // delete
            AwaitDeletion(farm, job);
        }
        return SettledMegabytes(master);
    };

    const double early = megabytesAfter(k_Jobs / 5);
    const size_t earlyUnits = engines.FinishedUnits();
    const double late = megabytesAfter(k_Jobs - k_Jobs / 5);
    const double allowed = AllowedMegabytes(count);
    Print({.workload = SFormat("master's memory, %zu engines, after %zu units", count,
                               engines.FinishedUnits()),
           .target = SFormat("%.0f MB, flat (5 %%)", allowed),
           .result = SFormat("%.1f MB", late),
           .baseline = SFormat("%.1f MB after %zu units", early, earlyUnits),
           .met = late <= std::min(allowed, 1.05 * early)});
}

}

void MeasureThroughput(const Options&)
{
    const Throughput plain = RunPlainJob();
    const double bare = BareRate(plain.traffic, k_Engines);
    Print({.workload = "1,200 simulated engines with 8 slots, database on",
           .target = "5,000/s, 20 % of ZeroMQ",
           .result = plain.Describe(),
           .baseline = SFormat("%.0f %% of %.0f units/s", 100 * plain.rate / bare, bare),
           .met = plain.rate >= std::max(5000., bare / 5)});

    PrintVariant("the same with 10,000 waiting jobs", RunBehindWaitingJobs(), plain);
    PrintVariant("the same with 100,000 scattered frames left", RunScatteredRemainder(), plain);
    MeasureScatteredRange();
}

void MeasureFollowers(const Options&)
{
    LocalFarm farm;
    farm.StartMaster();
    const FanOut ours = RunFollowers(farm.Address(), Swarm::Kind::Engine,
                                     [&] { Submit(farm, Frames(k_FollowedUnits)); });
    farm.Master().Kill();

    BareMaster master(ours.toEngines, ours.toFollowers);
    const FanOut bare = RunFollowers(master.Address(), Swarm::Kind::BareEngine,
                                     [&] { master.Start(k_FollowedUnits); });

    const double ratio = ours.framesPerSecond / bare.framesPerSecond;
    Print({.workload = "100 clients following every event",
           .target = "50 % of ZeroMQ, none lost",
           .result = SFormat("%.0f messages/s, %zu lost", ours.framesPerSecond, ours.lost),
           .baseline = SFormat("%.0f %% of %.0f messages/s", 100 * ratio, bare.framesPerSecond),
           .met = ratio >= 0.5 && ours.lost == 0});
}

void MeasureEndurance(const Options& options)
{
    MeasureEnduranceOf(k_Engines, options.enduranceUnits);
    MeasureEnduranceOf(100, options.enduranceUnits / 10);
}

}
