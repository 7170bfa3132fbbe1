#include <plonix/jobhistory.h>

#include <algorithm>

#include <plonix/job.h>

namespace plonix {
namespace {

/// Wraps on overflow like Time's own operators, because times come from other machines.
Time MultiplyTime(Time duration, unsigned int factor)
{
    return Time(static_cast<uint64>(duration.TotalMilliseconds()) * factor);
}

/// Zero for a try that ended before its start, because the clock was set back meanwhile.
Time CountableTime(const WorkRun& run)
{
    return std::max(run.RunTime(), Time());
}

/// What the statistics have already counted for a try. A try can be reported to start or to end
/// more than once.
struct CountedState {
    CountedState(const Job& job, const WorkRun& run) : inProgress(run.InProgress())
    {
        if (run.Running())
            return;
        runTime = CountableTime(run);
        finished = job.IsFinished(run.LastStatus());
    }

    bool inProgress;
    bool finished = false;
    Time runTime;
};

}

void JobHistory::Append(const Job& job, const Job& unit, const UID& engine,
                        const WorkHistoryElement& element)
{
    Append(job, unit.Name(), unit.ID(), engine, element);
}

void JobHistory::Append(const Job& job, const String& unitName, const UID& work, const UID& engine,
                        const WorkHistoryElement& element)
{
    WorkHistory& unit = m_Records.units[unitName];
    m_Reporter.SetItems(size());

    size_t index = unit.FindWork(work);
    const bool opensTry = index == WorkHistory::k_NoTry;
    const bool supersedesTry = opensTry && unit.LastRun().InProgress();
    const CountedState before(job, opensTry ? WorkRun::Null : unit[index]);

    const RunStatus status = unit.Append(job, work, engine, element, index);
    const WorkRun& run = unit[index];
    if (supersedesTry && !unit[index - 1].InProgress())
        CountLost(unit[index - 1]);
    if (m_Records.Index({unitName, index, engine, work}))
        ++m_Stats.engines[engine].workCount;

    if (run.InProgress() && !before.inProgress)
        m_Stats.activity.Start(element.At());
    else if (!run.InProgress() && before.inProgress)
        m_Stats.activity.Stop(element.At());

    if (status == RunStart) {
        CountStart(unitName, engine, element.At());
    } else if (status != RunNoChange) {
        const bool finishes = status == RunFinish && !before.finished;
        CountEnd({unitName, static_cast<unsigned int>(index)}, engine, before.runTime, finishes);
    }
}

void JobHistory::Merge(const JobHistory& other, const Job& job)
{
    for (const auto& [name, unit] : other) {
        for (const WorkRun& run : unit) {
            for (const WorkHistoryElement& element : run)
                Append(job, name, run.WorkID(), run.EngineID(), element);
        }
    }
}

void JobHistory::CountStart(const String& unitName, const UID& engine, Time at)
{
    if (!m_Stats.firstStart || at < m_Stats.firstStart)
        m_Stats.firstStart = at;
    if (m_Stats.mostTries.Empty() || TriesOf(unitName) > TriesOf(m_Stats.mostTries))
        m_Stats.mostTries = unitName;
    m_Stats.engines[engine].runStart = at;
}

void JobHistory::CountEnd(const RunName& ended, const UID& engine, Time counted, bool finishes)
{
    const WorkRun& run = *m_Records.FindRun(ended.name, ended.run);
    const Time duration = CountableTime(run);
    m_Stats.latestFinish = std::max(m_Stats.latestFinish, run.FinishTime());
    UpdateExtremes(m_Stats.shortestWork, m_Stats.longestWork, ended);

    EngineWorkStats& engineStats = m_Stats.engines[engine];
    engineStats.workTime -= counted;
    engineStats.ProcessFinished(duration, finishes);
    if (!finishes)
        return;

    ++m_Stats.finishedWork;
    UpdateExtremes(m_Stats.shortestFinished, m_Stats.longestFinished, ended);
    if (run.FinishTime() < run.StartTime())
        return;

    // From the exact sum: a running average would lose a fraction of a millisecond with each unit.
    m_Stats.finishedEngineTime += duration;
    m_Stats.averageTime =
        Time(m_Stats.finishedEngineTime.TotalMilliseconds() / (m_Stats.averageCount + 1LL));
    ++m_Stats.averageCount;
}

// The end of a lost try is only a guess, so it does not compete for the extremes.
void JobHistory::CountLost(const WorkRun& run)
{
    m_Stats.activity.Stop(run.LastElementTime());
    m_Stats.engines[run.EngineID()].ProcessFinished(run.RunTime(), /*finished=*/false);
}

void JobHistory::UpdateExtremes(RunName& shortest, RunName& longest, const RunName& candidate) const
{
    const auto isVacant = [&](const RunName& holder) {
        return holder.name.Empty() || !m_Records.FindRun(holder.name, holder.run);
    };

    const Time duration = RunTimeOf(candidate);
    if (isVacant(shortest) || duration < RunTimeOf(shortest))
        shortest = candidate;
    if (isVacant(longest) || duration > RunTimeOf(longest))
        longest = candidate;
}

void JobHistory::Activity::Start(Time at)
{
    engineTime = EngineTimeAt(at);
    if (count++ == 0)
        busyStart = at;
    lastChange = at;
}

void JobHistory::Activity::Stop(Time at)
{
    // The count of an unpacked history need not agree with its tries.
    if (count == 0)
        return;

    engineTime = EngineTimeAt(at);
    if (--count > 0) {
        lastChange = at;
        return;
    }
    // A lost try ends at its last record, which can precede the end of other tries.
    busyTotal += std::max(at, lastChange) - busyStart;
    busyStart = lastChange = Time();
}

Time JobHistory::Activity::EngineTimeAt(Time at) const
{
    return lastChange ? engineTime + MultiplyTime(at - lastChange, count) : engineTime;
}

void JobHistory::Swap(JobHistory& other)
{
    std::swap(m_Records, other.m_Records);
    std::swap(m_Stats, other.m_Stats);
    m_Reporter.SetItems(size());
    other.m_Reporter.SetItems(other.size());
}

bool JobHistory::Records::Index(const WorkIndex& entry)
{
    if (!byWork.try_emplace(entry.work, entry).second)
        return false;
    byEngine.insert(entry);
    return true;
}

const WorkRun* JobHistory::Records::FindRun(const String& name, size_t run) const
{
    const auto unit = units.find(name);
    return unit != units.end() && run < unit->second.Tries() ? &unit->second[run] : nullptr;
}

const JobHistory::WorkIndex& JobHistory::FindWorkIndex(const UID& work) const
{
    static const WorkIndex none;
    const auto entry = m_Records.byWork.find(work);
    return entry == m_Records.byWork.end() ? none : entry->second;
}

const WorkRun& JobHistory::FindWork(const UID& work) const
{
    const WorkIndex& entry = FindWorkIndex(work);
    const WorkRun* run = m_Records.FindRun(entry.name, entry.run);
    return run ? *run : WorkRun::Null;
}

const EngineWorkStats& JobHistory::EngineStatistics(const UID& engine) const
{
    static constexpr EngineWorkStats none;
    const auto entry = m_Stats.engines.find(engine);
    return entry == m_Stats.engines.end() ? none : entry->second;
}

Time JobHistory::AverageWork(const UID& engine) const
{
    WorkIndex key;
    key.engine = engine;
    const auto [begin, end] = m_Records.byEngine.equal_range(key);
    const auto ended = std::count_if(begin, end, [this](const WorkIndex& entry) {
        const WorkRun* const run = m_Records.FindRun(entry.name, entry.run);
        return run && run->StartTime() && run->FinishTime();
    });
    return ended ? Time(EngineStatistics(engine).workTime.TotalMilliseconds() / ended) : Time();
}

Time JobHistory::ElapsedRealTime() const
{
    const Activity& activity = m_Stats.activity;
    if (!activity.busyStart)
        return activity.busyTotal;
    return activity.busyTotal + (Time::CurrentTime() - activity.busyStart);
}

Time JobHistory::TotalEngineTime() const
{
    return m_Stats.activity.EngineTimeAt(Time::CurrentTime());
}

Time JobHistory::LongestTotalTime() const
{
    if (m_Stats.longestTotalTime || m_Stats.longestTotal.Empty())
        return m_Stats.longestTotalTime;
    const auto unit = (*this)[m_Stats.longestTotal];
    return unit == end() ? Time() : unit->second.TotalTime();
}

Time JobHistory::RunTimeOf(const RunName& name) const
{
    const WorkRun* run = m_Records.FindRun(name.name, name.run);
    return run ? run->RunTime() : Time();
}

unsigned int JobHistory::TriesOf(const String& unitName) const
{
    const auto unit = (*this)[unitName];
    return unit == end() ? 0 : unit->second.Tries();
}

}
