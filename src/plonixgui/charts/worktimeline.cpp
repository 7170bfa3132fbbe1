#include "charts/worktimeline.h"

#include <algorithm>

#include <plonix/job.h>
#include <plonix/jobhistory.h>

namespace plonix {
namespace {

/// The runs are sorted by start, so only the last one in a lane can overlap the next.
void AddToLane(vector<WorkTimeline::Lane>& lanes, WorkTimeline::Bar bar)
{
    const auto free = std::ranges::find_if(
        lanes, [&bar](const auto& lane) { return lane.back().finish < bar.start; });
    if (free == lanes.end())
        lanes.push_back({std::move(bar)});
    else
        free->push_back(std::move(bar));
}

/// At equal times, starts come before finishes.
void CountActivity(WorkTimeline& timeline, vector<Time> starts, vector<Time> finishes)
{
    std::ranges::sort(starts);
    std::ranges::sort(finishes);
    unsigned active = 0;
    auto start = starts.begin();
    for (auto finish = finishes.begin(); finish != finishes.end();) {
        const bool starting = start != starts.end() && *start <= *finish;
        const Time at = starting ? *start++ : *finish++;
        active += starting ? 1 : -1;
        if (!timeline.activity.empty() && timeline.activity.back().at == at)
            timeline.activity.back().active = active;
        else
            timeline.activity.push_back({at, active});
        timeline.mostActive = std::max(timeline.mostActive, active);
    }
}

Time EndOf(const Job& job, const JobHistory& history, Time now)
{
    const Time end = job.IsFinished() ? job.FinishedTime() : history.ActiveWork() ? now : Time();
    // The history's times come from the master's clock.
    return std::max(end, history.LatestWorkFinishTime());
}

}

WorkTimeline GetWorkTimeline(const Job& job, const JobHistory& history, Time now,
                             const std::function<String(const UID&)>& engineName)
{
    WorkTimeline timeline;
    timeline.start = history.FirstWorkStartTime();
    timeline.end = EndOf(job, history, now);
    if (!timeline.start || !timeline.end)
        return timeline;
    for (auto entry = history.ebegin(); entry != history.eend(); ++entry)
        timeline.end = std::max(timeline.end, history.FindWork(entry->work).StartTime());

    vector<Time> starts;
    vector<Time> finishes;
    for (auto entry = history.ebegin(); entry != history.eend();) {
        WorkTimeline::Engine engine;
        engine.id = entry->engine;
        engine.name = engineName(entry->engine);
        vector<WorkTimeline::Bar> bars;
        for (; entry != history.eend() && entry->engine == engine.id; ++entry) {
            const WorkRun& run = history.FindWork(entry->work);
            WorkTimeline::Bar bar{entry->work, entry->name, GetRunState(job, run.LastStatus()),
                                  run.StartTime() ? run.StartTime() : timeline.end,
                                  run.FinishTime() ? run.FinishTime() : timeline.end};
            bar.finish = std::max(bar.start, bar.finish);
            engine.times[bar.state] += bar.finish - bar.start;
            starts.push_back(bar.start);
            finishes.push_back(bar.finish);
            bars.push_back(std::move(bar));
        }
        std::ranges::sort(bars, {}, &WorkTimeline::Bar::start);
        for (WorkTimeline::Bar& bar : bars)
            AddToLane(engine.lanes, std::move(bar));
        timeline.laneCount += static_cast<int>(engine.lanes.size());
        timeline.engines.push_back(std::move(engine));
    }
    std::ranges::sort(timeline.engines, {}, &WorkTimeline::Engine::name);
    CountActivity(timeline, std::move(starts), std::move(finishes));
    return timeline;
}

}
