#include <benchmark/benchmark.h>
#include <zelk/buffer.h>
#include <zelk/instream.h>

#include <cereal/archives/binary.hpp>
#include <cereal/types/string.hpp>
#include <sstream>

// Serializes values and large blocks in memory, compared with a hand-written loop and a library.
// The library's streams reuse their memory; ours allocate it in every iteration.

namespace {

using namespace zelk;

struct Value {
    int id = 1;
    int64 size = 2;
    float progress = 3;
    bool ready = true;
    double cost = 4;
};

constexpr int k_Records = 10'000;
constexpr int k_BlockSize = 16 << 20;

void CountValues(benchmark::State& state)
{
    state.SetItemsProcessed(state.iterations() * k_Records * 5);
}

// Small values

void PutValue(OutStream& out, const Value& value)
{
    out.Put(value.id);
    out.Put(value.size);
    out.Put(value.progress);
    out.Put(value.ready);
    out.Put(value.cost);
}

void WriteValues(benchmark::State& state)
{
    const Value value;
    for (auto _ : state) {
        DynamicBuffer buffer;
        DynamicBufferStream out(&buffer);
        for (int i = 0; i < k_Records; ++i)
            PutValue(out, value);
        out.Close();
        benchmark::DoNotOptimize(buffer.Address());
    }
    CountValues(state);
}
BENCHMARK(WriteValues);

template <class T>
void Append(char*& to, const T& value)
{
    std::memcpy(to, &value, sizeof value);
    to += sizeof value;
}

/// Knows the required size in advance and reuses its buffer.
void WriteValues_ByHand(benchmark::State& state)
{
    const Value value;
    vector<char> out(k_Records * sizeof value);
    for (auto _ : state) {
        char* to = out.data();
        for (int i = 0; i < k_Records; ++i) {
            Append(to, value.id);
            Append(to, value.size);
            Append(to, value.progress);
            Append(to, value.ready);
            Append(to, value.cost);
            benchmark::ClobberMemory();
        }
    }
    CountValues(state);
}
BENCHMARK(WriteValues_ByHand);

void WriteValues_Cereal(benchmark::State& state)
{
    const Value value;
    std::ostringstream text;
    for (auto _ : state) {
        text.seekp(0);
        cereal::BinaryOutputArchive out(text);
        for (int i = 0; i < k_Records; ++i)
            out(value.id, value.size, value.progress, value.ready, value.cost);
        benchmark::DoNotOptimize(text);
    }
    CountValues(state);
}
BENCHMARK(WriteValues_Cereal);

std::string ManyValues()
{
    DynamicBuffer buffer;
    DynamicBufferStream out(&buffer);
    for (int i = 0; i < k_Records; ++i)
        PutValue(out, Value());
    out.Close();
    return {buffer.Address(), buffer.Address() + buffer.Position()};
}

void ReadValues(benchmark::State& state)
{
    std::string record = ManyValues();
    Value value;
    for (auto _ : state) {
        RAMBlock block(record.data(), static_cast<int>(record.size()));
        InStream in(-1, true);
        in.Attach(&block);
        for (int i = 0; i < k_Records; ++i) {
            in.Get(value.id);
            in.Get(value.size);
            in.Get(value.progress);
            in.Get(value.ready);
            in.Get(value.cost);
            benchmark::DoNotOptimize(value);
        }
    }
    CountValues(state);
}
BENCHMARK(ReadValues);

template <class T>
bool Take(const char*& from, const char* end, T& value)
{
    if (static_cast<size_t>(end - from) < sizeof value)
        return false;
    std::memcpy(&value, from, sizeof value);
    from += sizeof value;
    return true;
}

void ReadValues_ByHand(benchmark::State& state)
{
    const std::string record = ManyValues();
    Value value;
    for (auto _ : state) {
        const char* from = record.data();
        const char* end = from + record.size();
        while (Take(from, end, value.id) && Take(from, end, value.size)
               && Take(from, end, value.progress) && Take(from, end, value.ready)
               && Take(from, end, value.cost))
            benchmark::DoNotOptimize(value);
    }
    CountValues(state);
}
BENCHMARK(ReadValues_ByHand);

void ReadValues_Cereal(benchmark::State& state)
{
    std::istringstream text(ManyValues());
    Value value;
    for (auto _ : state) {
        text.seekg(0);
        cereal::BinaryInputArchive in(text);
        for (int i = 0; i < k_Records; ++i) {
            in(value.id, value.size, value.progress, value.ready, value.cost);
            benchmark::DoNotOptimize(value);
        }
    }
    CountValues(state);
}
BENCHMARK(ReadValues_Cereal);

// Large blocks

void CountBytes(benchmark::State& state)
{
    state.SetBytesProcessed(state.iterations() * k_BlockSize);
}

void WriteBlock(benchmark::State& state)
{
    const std::string data(k_BlockSize, 'x');
    for (auto _ : state) {
        DynamicBuffer buffer;
        DynamicBufferStream out(&buffer);
        out.Write(data.data(), k_BlockSize);
        out.Close();
        benchmark::DoNotOptimize(buffer.Address());
    }
    CountBytes(state);
}
BENCHMARK(WriteBlock)->Unit(benchmark::kMillisecond);

void WriteBlock_ByHand(benchmark::State& state)
{
    const std::string data(k_BlockSize, 'x');
    for (auto _ : state) {
        const std::unique_ptr<char[]> copy(new char[k_BlockSize]);
        std::memcpy(copy.get(), data.data(), k_BlockSize);
        benchmark::DoNotOptimize(copy.get());
    }
    CountBytes(state);
}
BENCHMARK(WriteBlock_ByHand)->Unit(benchmark::kMillisecond);

void WriteBlock_Cereal(benchmark::State& state)
{
    const std::string data(k_BlockSize, 'x');
    std::ostringstream text;
    for (auto _ : state) {
        text.seekp(0);
        cereal::BinaryOutputArchive out(text);
        out(data);
        benchmark::DoNotOptimize(text);
    }
    CountBytes(state);
}
BENCHMARK(WriteBlock_Cereal)->Unit(benchmark::kMillisecond);

void ReadBlock(benchmark::State& state)
{
    std::string record = std::string("\0\0\0\1\0\0\0\0", 8) + std::string(k_BlockSize, 'x');
    for (auto _ : state) {
        RAMBlock source(record.data(), static_cast<int>(record.size()));
        InStream in(-1, true);
        in.Attach(&source);
        RAMBlock block;
        in.Get(block);
        benchmark::DoNotOptimize(block.Address());
    }
    CountBytes(state);
}
BENCHMARK(ReadBlock)->Unit(benchmark::kMillisecond);

void ReadBlock_Cereal(benchmark::State& state)
{
    std::istringstream text(std::string("\0\0\0\1\0\0\0\0", 8) + std::string(k_BlockSize, 'x'));
    for (auto _ : state) {
        text.seekg(0);
        cereal::BinaryInputArchive in(text);
        std::string data;
        in(data);
        benchmark::DoNotOptimize(data);
    }
    CountBytes(state);
}
BENCHMARK(ReadBlock_Cereal)->Unit(benchmark::kMillisecond);

}

BENCHMARK_MAIN();
