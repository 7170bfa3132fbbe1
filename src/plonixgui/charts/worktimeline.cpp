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

/// Returns the runs of each engine.
std::unordered_map<UID, WorkTimeline::Lane> GetBars(const Job& job, const JobHistory& history,
                                                    Time end)
{
    std::unordered_map<UID, WorkTimeline::Lane> bars;
    for (const auto& [name, unit] : history) {
        for (const WorkRun& run : unit) {
            const Time start = run.StartTime();
            if (!start) // its worker has stopped, or has not confirmed it yet
                continue;
            const Time finish = run.FinishTime() ? run.FinishTime() : end;
            bars[run.EngineID()].push_back({run.WorkID(), name, GetRunState(job, run.LastStatus()),
                                            start, std::max(start, finish)});
        }
    }
    return bars;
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
    for (const auto& [name, unit] : history) {
        for (const WorkRun& run : unit)
            timeline.end = std::max(timeline.end, run.StartTime());
    }

    vector<Time> starts;
    vector<Time> finishes;
    for (auto& [id, bars] : GetBars(job, history, timeline.end)) {
        WorkTimeline::Engine engine{.id = id, .name = engineName(id)};
        std::ranges::sort(bars, {}, &WorkTimeline::Bar::start);
        for (WorkTimeline::Bar& bar : bars) {
            engine.times[bar.state] += bar.finish - bar.start;
            starts.push_back(bar.start);
            finishes.push_back(bar.finish);
            AddToLane(engine.lanes, std::move(bar));
        }
        timeline.laneCount += static_cast<int>(engine.lanes.size());
        timeline.engines.push_back(std::move(engine));
    }
    std::ranges::sort(timeline.engines, {}, &WorkTimeline::Engine::name);
    CountActivity(timeline, std::move(starts), std::move(finishes));
    return timeline;
}

}
