// The workloads with real workers. Start times are written by the started processes themselves.

#include <random>
#include <thread>

#include <plonix/infomessages.h>
#include <plonix/jobevents.h>
#include <plonix/processnames.h>

#include "jobs.h"
#include "measuring.h"
#include "workloads.h"

namespace bench {
namespace {

constexpr Seconds k_Frequency = 50ms;

/// The default priority is a worker's own default, which the fixture would raise.
FarmProgram& StartWorker(LocalFarm& farm, unsigned int slots, const char* priority = "Low Priority")
{
    FarmProgram& worker = farm.AddProgram("PlonixEngine");
    worker.SetOption(k_GenericScriptType.ToString(), p_ProcessPriority, priority);
    farm.StartWorker(worker);

    Engine engine = *farm.Client().GetEngine(worker.ID());
    engine.SetUseCores(slots);
    farm.Client().Send(EngineMsg::Create(engine));
    if (farm.Client().GetEngine(worker.ID())->UseCores() != slots)
        throw std::runtime_error("The worker's slots cannot be set");
    return worker;
}

/// A file to which each unit appends the time at which it runs.
class StartTimes {
public:
    explicit StartTimes(const LocalFarm& farm) : m_File(farm.Directory() / UID(true).ToString()) {}

    static Seconds Now() { return std::chrono::system_clock::now().time_since_epoch(); }

    String Command() const { return "sh -c \"date +%s.%N >> " + m_File + "\""; }

    vector<Seconds> Await(size_t count) const
    {
        vector<Seconds> times;
        if (!WaitFor([&] { return (times = Read()).size() >= count; }))
            throw std::runtime_error("The units do not start");
        return times;
    }

    /// Skips the first starts, which may belong to an earlier setting.
    Seconds MeanInterval(size_t intervals, size_t skipped = 0) const
    {
        const vector<Seconds> times = Await(skipped + intervals + 1);
        return (times[skipped + intervals] - times[skipped]) / intervals;
    }

private:
    vector<Seconds> Read() const
    {
        vector<Seconds> times;
        std::ifstream file(m_File.c_str());
        for (double time; file >> time;)
            times.emplace_back(time);
        return times;
    }

    const Path m_File;
};

void PrintDelay(const String& workload, Seconds delay, Seconds target)
{
    Print({.workload = workload,
           .target = SFormat("%.0f ms", target / 1ms),
           .result = SFormat("%.1f ms", delay / 1ms),
           .met = delay <= target});
}

void MeasureFreshSlot(const String& workload, Seconds frequency, size_t intervals)
{
    LocalFarm farm;
    farm.Master().SetOption("Distribution", "DistributeFrequency",
                            SFormat("%g", frequency.count()));
    farm.StartMaster();
    StartWorker(farm, 1);

    const StartTimes starts(farm);
    Submit(farm, Frames(intervals + 1), {{"Command", starts.Command()}});
    PrintDelay(workload, starts.MeanInterval(intervals), frequency + 10ms);
}

/// A unit's threads end shortly after its result has been sent.
Usage UsageAtRest(const FarmProgram& worker)
{
    std::this_thread::sleep_for(2s);
    return Usage(worker);
}

String Describe(const Usage& usage)
{
    return SFormat("%zu threads, %zu files, %.1f MB", usage.threads, usage.descriptors,
                   usage.megabytes);
}

/// One job first runs on many slots, because 10,000 units on one would take minutes.
void MeasureUsedSlot()
{
    constexpr unsigned int k_Slots = 100;
    LocalFarm farm;
    farm.StartMaster();
    const FarmProgram& worker = StartWorker(farm, k_Slots);
    farm.Client().AwaitEnd(Submit(farm, Frames(k_Slots)));
    const Usage before = UsageAtRest(worker);

    const StartTimes starts(farm);
    const UID job = Submit(farm, Frames(100'000), {{"Command", starts.Command()}});
    starts.Await(10'000);
    farm.Client().SetParameter(job, p_CPUs, SFormat("%u", k_Slots));
    farm.Client().GetJob(job);
    const size_t earlier = starts.Await(0).size() + k_Slots;
    PrintDelay("the same after 10,000 units", starts.MeanInterval(40, earlier), k_Frequency + 10ms);

    farm.Client().Send(DeleteJobMsg::Create(job));
    static_cast<void>(WaitFor([&] { return !farm.Client().GetJob(job); }));
    const Usage after = UsageAtRest(worker);
    Print({.workload = "that worker afterwards",
           .target = "no more threads or files",
           .result = Describe(after),
           .baseline = Describe(before),
           .met = after.threads <= before.threads && after.descriptors <= before.descriptors});
}

/// Removes the short timeouts of the tests, except those that only shorten the start.
void UseDefaultSettings(FarmProgram& program)
{
    vector<String>& arguments = program.Arguments();
    for (const char* name : {"-KeepAlive", "-LostClient"}) {
        const auto position = std::ranges::find(arguments, name);
        arguments.erase(position, position + 2);
    }
    File::Delete(program.OptionsDirectory() / "PlonixMaster.ini");
    program.SetOption("Communication", "BecomeMasterTimeout", "0.1");
    program.SetOption("Distribution", "DelayDistribution", "0");
}

}

void MeasureOneSlot(const Options&)
{
    MeasureFreshSlot("one slot, start to next start, mean", k_Frequency, 40);
    MeasureFreshSlot("the same with the default frequency", 1s, 5);
    MeasureUsedSlot();
}

void MeasureSubmission(const Options&)
{
    LocalFarm farm;
    farm.StartMaster();
    StartWorker(farm, 1);

    // The pauses spread the submissions evenly over the master's cycle.
    constexpr size_t k_Jobs = 51;
    const StartTimes starts(farm);
    std::mt19937 random;
    vector<Seconds> delays;
    for (size_t i = 0; i < k_Jobs; ++i) {
        std::this_thread::sleep_for(k_Frequency * std::uniform_real_distribution(0., 1.)(random));
        const Seconds submitted = StartTimes::Now();
        const UID job = Submit(farm, Frames(1), {{"Command", starts.Command()}});
        delays.push_back(starts.Await(i + 1).back() - submitted);
        farm.Client().AwaitEnd(job);
    }
    PrintDelay("submission to start on an idle farm, median", Median(delays),
               k_Frequency / 2 + 25ms);
}

void MeasureProcesses(const Options&)
{
    LocalFarm farm;
    farm.StartMaster();
    for (int i = 0; i < 10; ++i)
        StartWorker(farm, 10, "Normal Priority"); // as the baseline's processes have
    const auto subscription = NotifyOnEventMsg::Create();
    subscription->AddID(FinishedJobEvt::TYPE());
    farm.Client().Send(subscription);

    const auto runJob = [&] {
        Submit(farm, Frames(1000));
        if (farm.Client().Await<FinishedJobMsg>()->m_Job->Status() != JobStatus::Complete)
            throw std::runtime_error("The job has failed");
    };
    vector<Seconds> ours, theirs;
    for (int round = 0; round < 3; ++round) {
        ours.push_back(TimeOf(runJob));
        theirs.push_back(TimeOf([] { RunShell("seq 1000 | xargs -P100 -n1 true"); }));
    }

    const double ratio = Median(ours) / Median(theirs);
    Print({.workload = "1,000 times `true`, 10 x 10 slots, normal priority",
           .target = "1.5 times xargs -P100",
           .result = SFormat("%.0f ms, %.2f times", Median(ours) / 1ms, ratio),
           .baseline = SFormat("%.0f ms", Median(theirs) / 1ms),
           .met = ratio <= 1.5});
}

void MeasureIdleFarm(const Options& options)
{
    LocalFarm farm;
    UseDefaultSettings(farm.Master());
    if (options.privateNetwork)
        std::erase(farm.Master().Arguments(), "-noudp");
    vector<const FarmProgram*> programs = {&farm.StartMaster()};
    for (int i = 0; i < 10; ++i) {
        FarmProgram& worker = farm.AddProgram("PlonixEngine");
        UseDefaultSettings(worker);
        programs.push_back(&farm.StartWorker(worker));
    }

    constexpr Seconds k_Duration = 60s; // the longest of the periodic checks
    std::this_thread::sleep_for(2s);
    vector<Seconds> before;
    for (const FarmProgram* program : programs)
        before.push_back(Usage(*program).cpu);
    std::this_thread::sleep_for(k_Duration);
    vector<double> percent;
    for (size_t i = 0; i < programs.size(); ++i)
        percent.push_back(100 * (Usage(*programs[i]).cpu - before[i]) / k_Duration);

    const double busiestWorker = *std::max_element(percent.begin() + 1, percent.end());
    Print({.workload = "idle master with 10 workers, default settings",
           .target = "0.1 % of a core each",
           .result = SFormat("master %.3f %%, worker %.3f %%", percent[0], busiestWorker),
           .baseline = options.privateNetwork ? "" : "without discovery; needs root",
           .met = std::ranges::max(percent) <= 0.1});
}

}
