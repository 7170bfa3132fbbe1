#include <benchmark/benchmark.h>

#include <cstring>
#include <map>
#include <string>

#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/product.h>
#include <plonix/query.h>
#include <zelk/application.h>
#include <zelk/buffer.h>
#include <zelk/instream.h>

#include "../tests/plonixlib/testjobs.h"

// A render job with 20 values, next to a std::map that holds the same values. The map is
// case-sensitive and not thread-safe, and has no defaults, escaping or name commands.

namespace {

using namespace plonix;

using PlainMap = std::map<std::string, std::string>;

constexpr ParameterRow k_RenderRows[] = {
    {.name = "Executable"}, {.name = "Scene"},  {.name = "Output"},   {.name = "Project"},
    {.name = "Camera"},     {.name = "Layer"},  {.name = "Range"},    {.name = "SubRange"},
    {.name = "Width"},      {.name = "Height"}, {.name = "Renderer"}, {.name = "Extra"},
};

const OptionMap k_RenderValues = {
    {"Name", "sq010_sh0420_lighting_v012"},
    {"Creator", "artist@workstation17"},
    {"Priority", "70"},
    {"Status", "2"},
    {"CPUs", "16"},
    {"Pool", "5f0c2a1e-7b1d-4c55-9a10-3e6f2d8b4c77"},
    {"Executable", "/opt/renderer/2027/bin/render"},
    {"Scene", "/mnt/projects/feature/shots/sq010/sh0420/lighting/sh0420_v012.scene"},
    {"Output", "/mnt/projects/feature/renders/sq010/sh0420/v012"},
    {"Project", "/mnt/projects/feature"},
    {"Camera", "shotCamera"},
    {"Layer", "beauty"},
    {"Range", "1001-1240"},
    {"SubRange", "1001-1010"},
    {"Width", "4096"},
    {"Height", "2160"},
    {"Renderer", "pathtracer"},
    {"Extra", "-verbose 2"},
};

constexpr const char* k_CommandLine =
    "$(Executable) -r $(Renderer) -proj $(Project) -out $(Output) -cam $(Camera) -layer $(Layer) "
    "-frames $(SubRange) -x $(Width) -y $(Height) -threads $(CPUs) $(Extra) $(Scene)";

std::shared_ptr<Job> RenderJob()
{
    static const UID type = test::InstallProduct(k_RenderRows);
    return test::NewJob(type, k_RenderValues);
}

PlainMap RenderMap()
{
    PlainMap map;
    for (const auto& [name, value] : RenderJob()->GetValues())
        map.emplace(name.c_str(), value.c_str());
    return map;
}

void ReadStoredValue(benchmark::State& state)
{
    const auto job = RenderJob();
    for (auto _ : state)
        benchmark::DoNotOptimize(job->Get("Scene"));
}
BENCHMARK(ReadStoredValue);

void ReadParameter(benchmark::State& state)
{
    const auto job = RenderJob();
    for (auto _ : state)
        benchmark::DoNotOptimize(job->GetParameterString("Scene"));
}
BENCHMARK(ReadParameter);

void Read_Map(benchmark::State& state)
{
    const PlainMap map = RenderMap();
    for (auto _ : state)
        benchmark::DoNotOptimize(std::string(map.at("Scene")));
}
BENCHMARK(Read_Map);

void WriteParameter(benchmark::State& state)
{
    const auto job = RenderJob();
    for (auto _ : state)
        job->SetParameter("SubRange", "1011-1020");
}
BENCHMARK(WriteParameter);

void Write_Map(benchmark::State& state)
{
    PlainMap map = RenderMap();
    for (auto _ : state)
        benchmark::DoNotOptimize(map["SubRange"] = "1011-1020");
}
BENCHMARK(Write_Map);

void Copy(benchmark::State& state)
{
    const auto job = RenderJob();
    for (auto _ : state)
        benchmark::DoNotOptimize(SDuplicateJob(*job, /*copyDistributor=*/true));
}
BENCHMARK(Copy);

void Copy_Map(benchmark::State& state)
{
    const PlainMap map = RenderMap();
    for (auto _ : state)
        benchmark::DoNotOptimize(std::make_shared<PlainMap>(map));
}
BENCHMARK(Copy_Map);

void PackJob(const Job& job, DynamicBuffer& buffer)
{
    DynamicBufferStream out(&buffer);
    job.PackObject(out);
    out.Close();
}

/// Each name and value follows its length.
std::string PackMap(const PlainMap& map)
{
    std::string bytes;
    const auto put = [&](const std::string& text) {
        const uint32_t length = text.size();
        bytes.append(reinterpret_cast<const char*>(&length), sizeof length).append(text);
    };
    for (const auto& [name, value] : map) {
        put(name);
        put(value);
    }
    return bytes;
}

PlainMap UnpackMap(std::string_view bytes)
{
    const auto take = [&] {
        uint32_t length;
        std::memcpy(&length, bytes.data(), sizeof length);
        std::string text(bytes.substr(sizeof length, length));
        bytes.remove_prefix(sizeof length + length);
        return text;
    };
    PlainMap map;
    while (!bytes.empty()) {
        std::string name = take();
        map.emplace_hint(map.end(), std::move(name), take());
    }
    return map;
}

void Pack(benchmark::State& state)
{
    const auto job = RenderJob();
    for (auto _ : state) {
        DynamicBuffer buffer;
        PackJob(*job, buffer);
        benchmark::DoNotOptimize(buffer.Address());
    }
}
BENCHMARK(Pack);

void Pack_Map(benchmark::State& state)
{
    const PlainMap map = RenderMap();
    for (auto _ : state)
        benchmark::DoNotOptimize(PackMap(map));
}
BENCHMARK(Pack_Map);

void Unpack(benchmark::State& state)
{
    const auto job = RenderJob();
    DynamicBuffer packed;
    PackJob(*job, packed);
    for (auto _ : state) {
        RAMBlock block(packed.Address(), packed.Position());
        InStream in(-1, /*binaryString=*/true);
        in.Attach(&block);
        job->UnpackObject(in, k_PlonixVersion);
    }
}
BENCHMARK(Unpack);

void Unpack_Map(benchmark::State& state)
{
    const std::string packed = PackMap(RenderMap());
    for (auto _ : state)
        benchmark::DoNotOptimize(UnpackMap(packed));
}
BENCHMARK(Unpack_Map);

void ExpandCommandLine(benchmark::State& state)
{
    const auto job = RenderJob();
    const String text = k_CommandLine;
    for (auto _ : state)
        benchmark::DoNotOptimize(job->FormatStringWithParameters(text));
}
BENCHMARK(ExpandCommandLine);

std::string ExpandWithMap(std::string_view text, const PlainMap& map)
{
    std::string result;
    for (size_t start; (start = text.find("$(")) != text.npos;) {
        const size_t end = text.find(')', start);
        result += text.substr(0, start);
        result += map.at(std::string(text.substr(start + 2, end - start - 2)));
        text.remove_prefix(end + 1);
    }
    return result.append(text);
}

void ExpandCommandLine_Map(benchmark::State& state)
{
    const PlainMap map = RenderMap();
    if (RenderJob()->FormatStringWithParameters(k_CommandLine)
        != ExpandWithMap(k_CommandLine, map).c_str())
        state.SkipWithError("the two sides produce different command lines");
    for (auto _ : state)
        benchmark::DoNotOptimize(ExpandWithMap(k_CommandLine, map));
}
BENCHMARK(ExpandCommandLine_Map);

/// After a restart, the master answers this question of every worker for every job.
void FindLocalCopies(benchmark::State& state)
{
    const auto job = RenderJob();
    Query query{Query::Combination::Any, {}, {}};
    for (int i = 0; i < 200; ++i)
        query.elements.push_back({.name = p_ID, .value = UID(true).ToString()});
    for (auto _ : state)
        benchmark::DoNotOptimize(job->Found(query));
}
BENCHMARK(FindLocalCopies);

}

BENCHMARK_MAIN();
