// Measures the caller's cost per log line, compared with spdlog's asynchronous file logger.

#include <benchmark/benchmark.h>
#include <spdlog/async.h>
#include <spdlog/sinks/basic_file_sink.h>
#include <spdlog/spdlog.h>
#include <zelk/application.h>
#include <zelk/log.h>

#include <filesystem>

using namespace zelk;

namespace {

constexpr const char* k_Text = "Engine render-017 has finished frame 1042 of job 'Forest, shot 12'";

/// The number of these lines that fit into the 64 MB of Zelk's queue, at about 110 bytes each.
constexpr size_t k_QueuedLines = 600'000;

struct Program final : Application {
    bool Execute() override { return false; }
};

/// Creates both loggers before any benchmark thread uses them.
struct Loggers {
    Loggers()
    {
        CommandLine commandLine("bench -LogFolder \"" + String(folder.string()) + "\"");
        program.Startup(commandLine);
        spdlog::init_thread_pool(k_QueuedLines, 1);
        other = spdlog::basic_logger_mt<spdlog::async_factory>("file", folder / "spdlog.log");
    }

    const std::filesystem::path folder = std::filesystem::temp_directory_path() / "zelk-log-bench";
    Program program;
    std::shared_ptr<spdlog::logger> other;
};

Loggers& GetLoggers()
{
    static Loggers& loggers = *new Loggers;
    return loggers;
}

void Zelk(benchmark::State& state)
{
    GetLoggers();
    const String text = k_Text;
    for (auto _ : state)
        LogInfo(text);
}

void Spdlog(benchmark::State& state)
{
    spdlog::logger& logger = *GetLoggers().other;
    const std::string text = k_Text;
    for (auto _ : state)
        logger.info(text);
}

BENCHMARK(Zelk)->ThreadRange(1, 8)->UseRealTime();
BENCHMARK(Spdlog)->ThreadRange(1, 8)->UseRealTime();

}

int main(int argc, char** argv)
{
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();

    // Delete the log files, which are large.
    GetLoggers().program.Cleanup();
    spdlog::shutdown();
    std::filesystem::remove_all(GetLoggers().folder);
    EndProgram(0);
}
