// The master's work for one unit: hand it out, finish it and copy the job after each change. The
// peer keeps the frames of a sequence in std::set, and handles no job or unit at all.

#include <benchmark/benchmark.h>

#include <plonix/engine.h>
#include <plonix/repeatmergedistributor.h>
#include <plonix/sequencedistributor.h>
#include <zelk/format.h>

#include "../tests/plonixlib/testjobs.h"

namespace {

using namespace plonix;

template <class Distributor>
std::shared_ptr<Job> NewJobOfFrames(int64 frames, const OptionMap& values)
{
    const auto product = test::NewProduct<test::JobWith<Distributor>>();
    Distributor::FillProduct(*product);
    JobFactory::InstallProduct(product);

    const std::shared_ptr<Job> job = test::NewJob(product->GetType(), values);
    job->Set(p_Range, SFormat("1-%lld", frames));
    job->WorkAvailable();
    return job;
}

void RunUnits(benchmark::State& state, const Job& fresh, bool sharesOutput)
{
    Engine engine;
    engine.SetID(UID(true));
    std::shared_ptr<Job> job;
    for (auto _ : state) {
        if (!job || !job->WorkAvailable())
            job = SDuplicateJob(fresh, /*copyDistributor=*/true);

        const std::shared_ptr<Job> unit = job->GetDistributor().GetNextChildJob(*job, engine);
        benchmark::DoNotOptimize(SDuplicateJob(*job, /*copyDistributor=*/true));
        if (sharesOutput && unit->Get(p_WorkType) == "1")
            job->OnChildChange(*unit, p_SharedOutput,
                               engine.ID().ToString() + ":" + unit->ID().ToString());

        unit->SetStatus(JobStatus::Complete);
        job->SetParameter(p_WorkFinished, job->GetDistributor().ChildJobFinished(*job, *unit));
        benchmark::DoNotOptimize(SDuplicateJob(*job, /*copyDistributor=*/true));
    }
}

void Sequence(benchmark::State& state)
{
    const OptionMap values{{p_DistributeMode, SFormat("%ld", state.range(1))}};
    RunUnits(state, *NewJobOfFrames<SequenceDistributor>(state.range(0), values),
             /*sharesOutput=*/false);
}

void RepeatAndMerge(benchmark::State& state)
{
    const OptionMap values{{p_Mode, SFormat("%ld", state.range(1))}, {p_Repeat, "2"}};
    RunUnits(state, *NewJobOfFrames<RepeatMerge::Distributor>(state.range(0), values),
             /*sharesOutput=*/true);
}

void StandardSets(benchmark::State& state)
{
    struct Sets {
        std::set<int> pending, inProgress, finished;
    } sets;
    for (int frame = 1; frame <= state.range(0); ++frame)
        sets.pending.insert(frame);

    for (auto _ : state) {
        if (sets.pending.empty())
            sets.pending.swap(sets.finished);
        sets.inProgress.insert(sets.pending.extract(sets.pending.begin()));
        benchmark::DoNotOptimize(Sets(sets));
        sets.finished.insert(sets.inProgress.extract(sets.inProgress.begin()));
        benchmark::DoNotOptimize(Sets(sets));
    }
}

const std::vector<int64_t> k_FrameCounts = {100, 10'000, 1'000'000};

BENCHMARK(Sequence)->ArgNames({"frames", "mode"})->ArgsProduct({k_FrameCounts, {1, 2, 3}});
BENCHMARK(RepeatAndMerge)->ArgNames({"frames", "mode"})->ArgsProduct({k_FrameCounts, {0, 1}});
BENCHMARK(StandardSets)->ArgName("frames")->ArgsProduct({k_FrameCounts});

}

BENCHMARK_MAIN();
