// The workloads that depend on the number of jobs rather than on messages.

#include <sstream>
#include <thread>

#include "jobs.h"
#include "measuring.h"
#include "swarm.h"
#include "workloads.h"

namespace bench {
namespace {

/// Runs the matching cases of dispatch.cpp, and prints the slowest.
void MeasurePasses(const String& workload, const String& cases, Seconds target)
{
    std::istringstream output(RunShell(DISPATCH_BENCH " --benchmark_format=csv --benchmark_filter='"
                                       + cases + "' 2>/dev/null"));

    Seconds slowest{}, cpu{};
    for (std::string line; std::getline(output, line);) {
        double elapsedMs, cpuMs;
        if (sscanf(line.c_str(), R"("%*[^"]",%*d,%lf,%lf,ms)", &elapsedMs, &cpuMs) == 2) {
            slowest = std::max<Seconds>(slowest, elapsedMs * 1ms);
            cpu = std::max<Seconds>(cpu, cpuMs * 1ms);
        } else if (line.starts_with('"')) {
            throw std::runtime_error(line);
        }
    }
    if (slowest == 0s)
        throw std::runtime_error(("No such benchmark: " + cases).c_str());

    Print({.workload = workload,
           .target = SFormat("%.0f ms", target / 1ms),
           .result = SFormat("%.1f ms, %.1f ms of CPU", slowest / 1ms, cpu / 1ms),
           .met = slowest <= target});
}

/// Unfinished jobs' histories are loaded in the background, while the master is already serving.
Seconds TimeUntilQuiet(const FarmProgram& master)
{
    constexpr Seconds k_Step = 100ms;
    for (Seconds busy{};; busy += k_Step) {
        const Usage before(master);
        std::this_thread::sleep_for(k_Step);
        if (Usage(master).cpu - before.cpu < k_Step * 3 / 4)
            return busy;
    }
}

enum class Stored { Finished, Unfinished };

void MeasureStart(const String& workload, Stored kind)
{
    constexpr size_t k_Jobs = 50'000;

    LocalFarm farm;
    FarmProgram& master = farm.StartMaster();
    const UID original = Submit(farm, Frames(10));
    if (kind == Stored::Finished) {
        const Swarm engine(farm.Address(), Swarm::Kind::Engine, 1);
        farm.Client().AwaitEnd(original);
    }
    master.Stop();

    // A master answers its first client when it has loaded everything.
    const Seconds emptyStart = TimeOf([&] { farm.StartMaster(); });
    const Usage empty(master);
    master.Stop();

    const UID last = StoreCopies(farm, original, k_Jobs);
    const Seconds load = TimeOf([&] { farm.StartMaster(); }) - emptyStart;
    if (!farm.Client().GetJob(last))
        throw std::runtime_error("The stored jobs were not loaded");

    const Seconds histories = TimeUntilQuiet(master);
    const double kilobytes = (SettledMegabytes(master) - empty.megabytes) * 1024 / k_Jobs;
    master.Kill();

    Print({.workload = workload,
           .target = "1 s, 4 KB each",
           .result = SFormat("%.2f s, %.1f KB; quiet %.1f s later", load.count(), kilobytes,
                             histories.count()),
           .baseline = SFormat("one job: %.2f s, %.1f MB", emptyStart.count(), empty.megabytes),
           .met = load <= 1s && kilobytes <= 4});
}

}

void MeasureDispatchPass(const Options&)
{
    MeasurePasses("pass over 1,200 full engines and 10,000 jobs", "AllEnginesFull", 10ms);
    MeasurePasses("the same with free engines, if all jobs wait", "AllJobsWait", 10ms);
    MeasurePasses("the same if no job fits any engine", "NoJobFits", 100ms);
}

void MeasureLoading(const Options&)
{
    MeasureStart("start with 50,000 finished jobs", Stored::Finished);
    MeasureStart("start with 50,000 unfinished jobs", Stored::Unfinished);
}

}
