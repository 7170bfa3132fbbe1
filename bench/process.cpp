#include <benchmark/benchmark.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>
#include <zelk/process.h>

#include <memory>

// Starts a small program and waits for it to exit, from a parent that uses a lot of memory.

namespace {

using namespace zelk;

char* const k_Program = const_cast<char*>("/bin/true");

/// Simulates the resident memory of a master or an engine by touching every page.
void UseMemory()
{
    constexpr size_t k_Size = size_t{1} << 30;
    static const auto memory = std::make_unique<char[]>(k_Size);
    benchmark::DoNotOptimize(memory.get());
}

void StartProcess(benchmark::State& state)
{
    UseMemory();
    for (auto _ : state) {
        Process process(k_Program, 0);
        process.WaitFor();
    }
}
BENCHMARK(StartProcess)->UseRealTime()->Unit(benchmark::kMicrosecond);

void PosixSpawn(benchmark::State& state)
{
    UseMemory();
    char* const arguments[] = {k_Program, nullptr};
    for (auto _ : state) {
        pid_t id;
        posix_spawn(&id, k_Program, nullptr, nullptr, arguments, environ);
        waitpid(id, nullptr, 0);
    }
}
BENCHMARK(PosixSpawn)->UseRealTime()->Unit(benchmark::kMicrosecond);

void ForkAndExec(benchmark::State& state)
{
    UseMemory();
    char* const arguments[] = {k_Program, nullptr};
    for (auto _ : state) {
        const pid_t id = fork();
        if (id == 0) {
            execv(k_Program, arguments);
            _exit(127);
        }
        waitpid(id, nullptr, 0);
    }
}
BENCHMARK(ForkAndExec)->UseRealTime()->Unit(benchmark::kMicrosecond);

}

BENCHMARK_MAIN();
