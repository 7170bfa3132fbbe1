#include <benchmark/benchmark.h>

#include <boost/property_tree/ini_parser.hpp>
#include <boost/property_tree/ptree.hpp>
#include <zelk/format.h>
#include <zelk/inifile.h>

#include <cstdlib>

// Loads and saves 100,000 keys, compared with Boost.PropertyTree. Only our side syncs to disk.

namespace {

using namespace zelk;

constexpr int k_Sections = 100;
constexpr int k_Keys = 1000;

/// The input file, in a directory that is deleted at exit.
const Path& TestFile()
{
    static const Path file = [] {
        String name;
        File::Startup("inifile_bench", name);
        static const Path folder = File::CreateTempDir(Path(), "bench");
        std::atexit([] { File::Delete(folder); });

        IniFile ini;
        for (int section = 0; section < k_Sections; ++section) {
            for (int key = 0; key < k_Keys; ++key)
                ini.SetValue(SFormat("Section %d", section), SFormat("Option%d", key),
                             SFormat("the value of %d", key));
        }
        ini.Save(folder / "test.ini");
        return ini.Filename();
    }();
    return file;
}

void LoadIni(benchmark::State& state)
{
    const Path& file = TestFile();
    for (auto _ : state)
        benchmark::DoNotOptimize(IniFile(file).SectionCount());
}
BENCHMARK(LoadIni)->Unit(benchmark::kMillisecond);

void LoadIni_Boost(benchmark::State& state)
{
    const Path& file = TestFile();
    for (auto _ : state) {
        boost::property_tree::ptree ini;
        read_ini(file.c_str(), ini);
        benchmark::DoNotOptimize(ini.size());
    }
}
BENCHMARK(LoadIni_Boost)->Unit(benchmark::kMillisecond);

void SaveIni(benchmark::State& state)
{
    IniFile ini(TestFile());
    for (auto _ : state)
        ini.Save(TestFile() + ".copy");
}
BENCHMARK(SaveIni)->Unit(benchmark::kMillisecond)->UseRealTime();

void SaveIni_Boost(benchmark::State& state)
{
    boost::property_tree::ptree ini;
    read_ini(TestFile().c_str(), ini);
    for (auto _ : state)
        write_ini((TestFile() + ".boost").c_str(), ini);
}
BENCHMARK(SaveIni_Boost)->Unit(benchmark::kMillisecond)->UseRealTime();

void GetValue(benchmark::State& state)
{
    IniFile ini(TestFile());
    const String section = "Section 42", key = "Option420", def;
    for (auto _ : state)
        benchmark::DoNotOptimize(ini.GetValue(section, key, def));
}
BENCHMARK(GetValue);

void GetValue_Boost(benchmark::State& state)
{
    boost::property_tree::ptree ini;
    read_ini(TestFile().c_str(), ini);
    for (auto _ : state)
        benchmark::DoNotOptimize(ini.get("Section 42.Option420", std::string()));
}
BENCHMARK(GetValue_Boost);

}

BENCHMARK_MAIN();
