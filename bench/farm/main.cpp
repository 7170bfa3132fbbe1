// Measures a farm of real programs on this machine, and prints the results next to their targets.
//
//     farm_bench [--units N] [WORKLOAD...]
//
// Without names it runs every workload. N is the length of the "endurance" workload.

#include <grp.h>
#include <unistd.h>

#include <support/network.h>
#include <support/sandbox.h>

#include "../sockets.h"
#include "workloads.h"

namespace bench {
namespace {

struct Workload {
    std::string_view name;
    void (*measure)(const Options&);
};

constexpr Workload k_Workloads[] = {
    {"slot", MeasureOneSlot},        {"submit", MeasureSubmission},
    {"processes", MeasureProcesses}, {"throughput", MeasureThroughput},
    {"pass", MeasureDispatchPass},   {"followers", MeasureFollowers},
    {"load", MeasureLoading},        {"endurance", MeasureEndurance},
    {"idle", MeasureIdleFarm},
#ifdef GUI
    {"client", MeasureClient},
#endif
};

struct BenchApplication : Application {
    bool Execute() override { return false; }
};

/// Root starts processes in other ways than the users who run a farm.
void BecomeOrdinaryUser()
{
    constexpr uid_t k_Nobody = 65534;
    if (geteuid() == 0 && (setgroups(0, nullptr) || setgid(k_Nobody) || setuid(k_Nobody)))
        throw std::system_error(errno, std::generic_category(), "setuid");
}

bool HasOnlyLoopback()
{
    const std::unique_ptr<struct if_nameindex[], decltype(&if_freenameindex)> interfaces(
        if_nameindex(), if_freenameindex);
    return interfaces && !interfaces[1].if_name;
}

/// Building them would slow the simulated engines down.
void DisableDebugLines()
{
    Log::s_GlobalLog->SetFileLevel(LogLevel::Warning);
    Log::s_GlobalLog->SetLogMemoryLimit(0);
}

void Run(std::span<char*> arguments, Options options)
{
    vector<Workload> chosen;
    for (auto word = arguments.begin(); word != arguments.end(); ++word) {
        const auto workload = std::ranges::find(k_Workloads, *word, &Workload::name);
        if (workload != std::end(k_Workloads))
            chosen.push_back(*workload);
        else if (String(*word) == "--units" && word + 1 != arguments.end())
            options.enduranceUnits = std::stoul(*++word);
        else
            throw std::runtime_error(std::string("Unknown argument: ") + *word);
    }
    if (chosen.empty())
        chosen.assign(std::begin(k_Workloads), std::end(k_Workloads));

    PrintHeading();
    for (const Workload& workload : chosen)
        workload.measure(options);
}

}
}

int main(int argc, char** argv)
try {
    test::EnterPrivateNetwork(); // only root may
    bench::BecomeOrdinaryUser();
    bench::RaiseFileLimit();
    test::EnterSandbox(argv);

    bench::BenchApplication application;
    zelk::String name;
    zelk::File::Startup(argv[0], name);
    bench::DisableDebugLines();
    bench::Run({argv + 1, argv + argc}, {.privateNetwork = bench::HasOnlyLoopback()});
    zelk::EndProgram(0);
} catch (const std::exception& e) {
    fprintf(stderr, "%s\n", e.what());
    zelk::EndProgram(1);
}
