#include <benchmark/benchmark.h>
#include <boost/uuid/string_generator.hpp>
#include <boost/uuid/uuid_io.hpp>
#include <zelk/time.h>
#include <zelk/uid.h>

#include <ctime>

// Formats and parses identifiers and times, compared with Boost and the standard library.

namespace {

using namespace zelk;

constexpr const char* k_UID = "429ae163-6a4d-4909-b713-bad258d9ab1d";
const Time k_Time = Time::CurrentTime();
constexpr int64 k_1970 = Time(1970, 1, 1, 0, 0, 0, 0).TotalMilliseconds();

void WriteUID(benchmark::State& state)
{
    const UID id(k_UID);
    for (auto _ : state)
        benchmark::DoNotOptimize(id.ToString());
}
BENCHMARK(WriteUID);

void WriteUID_Boost(benchmark::State& state)
{
    const boost::uuids::uuid id = boost::uuids::string_generator()(k_UID);
    for (auto _ : state)
        benchmark::DoNotOptimize(to_string(id));
}
BENCHMARK(WriteUID_Boost);

void ReadUID(benchmark::State& state)
{
    const String text = k_UID;
    UID id;
    for (auto _ : state) {
        id.FromString(text);
        benchmark::DoNotOptimize(id);
    }
}
BENCHMARK(ReadUID);

void ReadUID_Boost(benchmark::State& state)
{
    const std::string text = k_UID;
    for (auto _ : state)
        benchmark::DoNotOptimize(boost::uuids::string_generator()(text));
}
BENCHMARK(ReadUID_Boost);

/// The timestamp of a log line.
void WriteTime(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(k_Time.Format());
}
BENCHMARK(WriteTime);

void WriteTime_Strftime(benchmark::State& state)
{
    const int64 milliseconds = k_Time.TotalMilliseconds() - k_1970;
    for (auto _ : state) {
        const time_t seconds = milliseconds / 1000;
        tm fields;
        localtime_r(&seconds, &fields);
        char text[64];
        const size_t length = strftime(text, sizeof text, "%Y/%m/%d %H:%M:%S", &fields);
        snprintf(text + length, sizeof text - length, ".%03d", int(milliseconds % 1000));
        benchmark::DoNotOptimize(std::string(text));
    }
}
BENCHMARK(WriteTime_Strftime);

/// Files store a time as a number of milliseconds.
void ReadTime(benchmark::State& state)
{
    const String text = String().AppendSigned(k_Time.TotalMilliseconds());
    for (auto _ : state)
        benchmark::DoNotOptimize(Time(text.Int64()));
}
BENCHMARK(ReadTime);

void ReadTime_Stoll(benchmark::State& state)
{
    const std::string text = std::to_string(k_Time.TotalMilliseconds());
    for (auto _ : state)
        benchmark::DoNotOptimize(std::chrono::milliseconds(std::stoll(text)));
}
BENCHMARK(ReadTime_Stoll);

}

BENCHMARK_MAIN();
