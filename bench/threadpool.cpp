// Measures the cost of a task from queueing to completion, compared with Boost.Asio's thread pool
// and, for keyed tasks, its strands.

#include <benchmark/benchmark.h>

#include <boost/asio/post.hpp>
#include <boost/asio/strand.hpp>
#include <boost/asio/thread_pool.hpp>
#include <latch>
#include <thread>

#include <zelk/threadpool.h>

namespace {

using namespace zelk;

constexpr int k_Tasks = 10'000;
constexpr int k_Keys = 64;

void Work(int steps)
{
    for (int i = 0; i < steps; ++i)
        benchmark::DoNotOptimize(i);
}

boost::asio::thread_pool& AsioPool()
{
    static auto& pool = *new boost::asio::thread_pool(std::thread::hardware_concurrency());
    return pool;
}

void Measure(benchmark::State& state, const auto& post)
{
    const int steps = state.range(0);
    for (auto _ : state) {
        std::latch done(k_Tasks);
        for (int i = 0; i < k_Tasks; ++i)
            post(i, [&done, steps] {
                Work(steps);
                done.count_down();
            });
        done.wait();
    }
    state.SetItemsProcessed(state.iterations() * k_Tasks);
}

void ZelkTasks(benchmark::State& state)
{
    ThreadPool::Initialize();
    const String name = "Task";
    Measure(state, [&](int, auto task) { ThreadPool::Enqueue(task, name); });
}

void AsioTasks(benchmark::State& state)
{
    Measure(state, [](int, auto task) { boost::asio::post(AsioPool(), task); });
}

void ZelkKeyedTasks(benchmark::State& state)
{
    ThreadPool::Initialize();
    const String name = "Task";
    std::vector<UID> keys;
    for (int i = 0; i < k_Keys; ++i)
        keys.emplace_back(true);
    Measure(state, [&](int i, auto task) { ThreadPool::Enqueue(task, name, keys[i % k_Keys]); });
}

void AsioKeyedTasks(benchmark::State& state)
{
    std::vector<boost::asio::strand<boost::asio::thread_pool::executor_type>> keys;
    for (int i = 0; i < k_Keys; ++i)
        keys.push_back(boost::asio::make_strand(AsioPool()));
    Measure(state, [&](int i, auto task) { boost::asio::post(keys[i % k_Keys], task); });
}

BENCHMARK(ZelkTasks)->Arg(0)->Arg(1'000)->Arg(10'000)->UseRealTime();
BENCHMARK(AsioTasks)->Arg(0)->Arg(1'000)->Arg(10'000)->UseRealTime();
BENCHMARK(ZelkKeyedTasks)->Arg(0)->Arg(1'000)->Arg(10'000)->UseRealTime();
BENCHMARK(AsioKeyedTasks)->Arg(0)->Arg(1'000)->Arg(10'000)->UseRealTime();

}

BENCHMARK_MAIN();
