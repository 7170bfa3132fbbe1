// Emits a signal with three receivers, compared with Boost.Signals2.

#include <benchmark/benchmark.h>
#include <zelk/signal.h>

#include <boost/signals2.hpp>

namespace {

using namespace zelk;

constexpr int k_Receivers = 3;

template <class Policy>
struct Receiver : HasSlots<Policy> {
    void Hear(int value) { benchmark::DoNotOptimize(sum += value); }

    int sum = 0;
};

template <class Policy>
void ZelkSignal(benchmark::State& state)
{
    Signal1<int, Policy> signal;
    Receiver<Policy> receivers[k_Receivers];
    for (auto& receiver : receivers)
        signal.Connect(&receiver, &Receiver<Policy>::Hear);
    for (auto _ : state)
        signal.Emit(1);
}

void BoostSignal(benchmark::State& state)
{
    using Receiver = Receiver<ThreadPolicy::SingleThreaded>;
    boost::signals2::signal<void(int)> signal;
    Receiver receivers[k_Receivers];
    for (auto& receiver : receivers)
        signal.connect([&receiver](int value) { receiver.Hear(value); });
    for (auto _ : state)
        signal(1);
}

BENCHMARK(ZelkSignal<ThreadPolicy::LocalThreaded>);
BENCHMARK(ZelkSignal<ThreadPolicy::SingleThreaded>);
BENCHMARK(BoostSignal);

}

BENCHMARK_MAIN();
