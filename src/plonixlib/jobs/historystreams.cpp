#include <zelk/instream.h>
#include <zelk/outstream.h>

#include <plonix/appqueries.h>
#include <plonix/engine.h>
#include <plonix/jobhistory.h>

// The form in which messages carry a history. Counts are untrusted, so containers grow as their
// items are read.
namespace plonix {
namespace {

constexpr signed char k_HistoryBlockRevision = 1;

void PutHistoryFields(OutStream& out, const auto&... fields)
{
    (out.Put(fields), ...);
}

void GetHistoryFields(InStream& in, auto&... fields)
{
    (in.Get(fields), ...);
}

void PutHistoryCount(OutStream& out, size_t count)
{
    out.Put(static_cast<unsigned int>(count));
}

unsigned int GetHistoryCount(InStream& in)
{
    unsigned int count = 0;
    in.Get(count);
    return count;
}

/// The statistics that all versions send, in their order on the wire.
auto BasicHistoryStatistics(auto& stats)
{
    return std::tie(stats.activity.count, stats.activity.busyStart, stats.activity.busyTotal,
                    stats.averageTime, stats.averageCount, stats.finishedEngineTime,
                    stats.activity.engineTime, stats.activity.lastChange, stats.shortestWork.name,
                    stats.shortestWork.run, stats.shortestFinished.name, stats.shortestFinished.run,
                    stats.longestWork.name, stats.longestWork.run, stats.longestFinished.name,
                    stats.longestFinished.run, stats.longestTotal, stats.longestTotalTime,
                    stats.mostTries);
}

bool SendsEngineStatistics(unsigned int version)
{
    const unsigned int year = 2000 + (version >> 16 & 0xFF);
    return year >= 2015;
}

}

void WorkHistoryElement::PackElement(OutStream& out) const
{
    PutHistoryFields(out, m_Status, m_Time, m_Note);
}

void WorkHistoryElement::UnpackElement(InStream& in, unsigned int /*version*/)
{
    GetHistoryFields(in, m_Status, m_Time, m_Note);
}

void WorkRun::PackRun(OutStream& out) const
{
    PutHistoryFields(out, m_WorkID, m_EngineID, m_LogID, m_LogPath, m_StartTime, m_FinishTime,
                     m_Status);
    PutHistoryCount(out, m_Elements.size());
    for (const WorkHistoryElement& element : m_Elements)
        element.PackElement(out);
}

void WorkRun::UnpackRun(InStream& in, unsigned int version)
{
    GetHistoryFields(in, m_WorkID, m_EngineID, m_LogID, m_LogPath, m_StartTime, m_FinishTime,
                     m_Status);
    if (const UID known = AppQueries::Current().GetEngineByID(m_EngineID).ID())
        m_EngineID = known;

    m_Elements.clear();
    for (auto count = GetHistoryCount(in); count > 0; --count)
        m_Elements.emplace_back().UnpackElement(in, version);
}

void WorkHistory::PackHistory(OutStream& out) const
{
    PutHistoryCount(out, m_Tries.size());
    for (const WorkRun& run : m_Tries)
        run.PackRun(out);
    out.Put(m_FinishedTime);
}

void WorkHistory::UnpackHistory(InStream& in, unsigned int version)
{
    m_Tries.clear();
    for (auto count = GetHistoryCount(in); count > 0; --count)
        m_Tries.emplace_back().UnpackRun(in, version);
    in.Get(m_FinishedTime);
}

void EngineWorkStats::Pack(OutStream& out) const
{
    PutHistoryFields(out, workCount, finishedCount, workTime, finishTime, runStart);
}

void EngineWorkStats::Unpack(InStream& in, unsigned int /*version*/)
{
    GetHistoryFields(in, workCount, finishedCount, workTime, finishTime, runStart);
}

void JobHistory::PackHistory(OutStream& out) const
{
    PutHistoryCount(out, m_Records.units.size());
    for (const auto& [name, unit] : m_Records.units) {
        out.Put(name);
        unit.PackHistory(out);
    }

    std::apply([&](auto&... fields) { PutHistoryFields(out, fields...); },
               BasicHistoryStatistics(m_Stats));
    out.Put(m_Stats.finishedWork);

    const OutStream::Marker block(out, k_HistoryBlockRevision);
    PutHistoryCount(out, m_Stats.engines.size());
    for (const auto& [engine, stats] : m_Stats.engines) {
        out.Put(engine);
        stats.Pack(out);
    }
    PutHistoryFields(out, m_Stats.firstStart, m_Stats.latestFinish);
}

void JobHistory::UnpackHistory(InStream& in, unsigned int version)
{
    for (auto count = GetHistoryCount(in); count > 0; --count) {
        String name;
        in.Get(name);
        WorkHistory& unit = m_Records.units[name];
        m_Reporter.SetItems(size());

        unit.UnpackHistory(in, version);
        for (size_t i = 0; i < unit.Tries(); ++i)
            m_Records.Index({name, i, unit[i].EngineID(), unit[i].WorkID()});
    }
    UnpackStatistics(in, version);
}

void JobHistory::UnpackStatistics(InStream& in, unsigned int version)
{
    std::apply([&](auto&... fields) { GetHistoryFields(in, fields...); },
               BasicHistoryStatistics(m_Stats));
    if (!SendsEngineStatistics(version))
        return;
    in.Get(m_Stats.finishedWork);

    // Read from the stream, not the block: its 16-bit size wraps at about 1,400 engines.
    const InStream::Block block(in);
    for (auto count = GetHistoryCount(in); count > 0; --count) {
        UID engine;
        in.Get(engine);
        m_Stats.engines[engine].Unpack(in, version);
    }

    if (block.Revision() >= k_HistoryBlockRevision)
        GetHistoryFields(in, m_Stats.firstStart, m_Stats.latestFinish);
    else
        RecomputeFirstAndLatest();
}

void JobHistory::RecomputeFirstAndLatest()
{
    for (const auto& [name, unit] : m_Records.units) {
        const Time start = unit.FirstStartTime();
        if (!start)
            continue;
        if (!m_Stats.firstStart || start < m_Stats.firstStart)
            m_Stats.firstStart = start;
        if (unit.FinishedTime())
            m_Stats.latestFinish = std::max(m_Stats.latestFinish, unit.LastRun().FinishTime());
    }
}

}
