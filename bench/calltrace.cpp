// Measures the overhead of _CallEntry.

#include <benchmark/benchmark.h>
#include <zelk/calltrace.h>

using namespace zelk;

namespace {

[[gnu::noinline]] void Empty()
{
    benchmark::ClobberMemory();
}

[[gnu::noinline]] void Traced()
{
    _CallEntry here;
    benchmark::ClobberMemory();
}

template <void (*function)()>
void Call(benchmark::State& state)
{
    for (auto _ : state)
        function();
}

BENCHMARK(Call<Empty>)->Name("an empty function");
BENCHMARK(Call<Traced>)->Name("a traced one");

}

BENCHMARK_MAIN();
