#include <zelk/format.h>
#include <zelk/outstream.h>

#include <plonix/jobhistory.h>
#include <plonix/stringhelpers.h>

namespace plonix {
namespace {

void DisplayEngineStats(OutStream& out, const EngineWorkStats& stats, Time averageWork)
{
    out.PutLine(SFormat("Total Tries:    %u", stats.workCount));
    out.PutLine(SFormat("Finished Tries: %u", stats.finishedCount));
    out.PutLine("Total Time:     " + stats.workTime.FormatSpan());
    out.PutLine("Finished Time:  " + stats.finishTime.FormatSpan());
    out.PutLine("Avg. Work:      " + averageWork.FormatSpan());
    out.PutLine("Avg. Finish:    " + stats.AverageFinish().FormatSpan());
    out.PutEOL();
}

void DisplayEngineHeading(OutStream& out, const UID& engine, const map<UID, EngineWorkStats>& all,
                          Time averageWork)
{
    out.PutEOL();
    out.PutLine("Engine ID:      " + engine.ToString());
    if (const auto stats = all.find(engine); stats != all.end())
        DisplayEngineStats(out, stats->second, averageWork);
    else
        out.PutLine("*** warning ***  could not find engine information");
}

}

void WorkHistoryElement::Display(OutStream& out) const
{
    out.PutLine(m_Time.Format() + SFormat("  %d  ", m_Status) + m_Note);
}

void WorkRun::Display(OutStream& out) const
{
    out.PutLine("Work ID:   " + m_WorkID.ToString());
    out.PutLine("Engine ID: " + m_EngineID.ToString());
    out.PutLine("Log ID:    " + m_LogID.ToString());
    out.PutLine("Log Path:  " + m_LogPath);
    out.PutLine("Started:   " + m_StartTime.Format());
    out.PutLine("Finished:  " + m_FinishTime.Format());
    out.PutLine(SFormat("Status:    %d", m_Status));
    for (const WorkHistoryElement& element : m_Elements)
        element.Display(out);
}

void WorkHistory::Display(OutStream& out) const
{
    for (size_t i = 0; i < m_Tries.size(); ++i) {
        out.PutLine(SFormat("\t-- Try %zu --", i + 1));
        m_Tries[i].Display(out);
    }
}

void JobHistory::Display(OutStream& out, bool groupByEngine) const
{
    DisplayStatistics(out);
    out.PutEOL();
    if (groupByEngine)
        DisplayByEngine(out);
    else
        DisplayByUnit(out);
}

void JobHistory::DisplayStatistics(OutStream& out) const
{
    const auto describe = [&](const RunName& holder) {
        const WorkRun* run = m_Records.FindRun(holder.name, holder.run);
        return run ? holder.name + ": " + run->RunTime().FormatSpan() : holder.name;
    };
    const String total = LongestTotal().Empty() ? "" : ": " + LongestTotalTime().FormatSpan();
    const unsigned int count = TriesOf(MostTries());
    const String tries = count == 0 ? "" : SFormat(": %u %s", count, count == 1 ? "try" : "tries");

    out.PutLine(SFormat("Active Work:          %u", ActiveWork()));
    out.PutLine(SFormat("Finished Work:        %u", FinishedWork()));
    out.PutLine("First Work Started:   " + FirstWorkStartTime().Format());
    out.PutLine("Latest Work Finished: " + LatestWorkFinishTime().Format());
    out.PutLine("Elapsed Real Time:    " + ElapsedRealTime().FormatSpan());
    out.PutLine("Average Work Time:    " + AverageWorkTime().FormatSpan());
    out.PutLine("Finished Engine Time: " + FinishedEngineTime().FormatSpan());
    out.PutLine("Total Engine Time:    " + TotalEngineTime().FormatSpan());
    out.PutLine("Shortest Work:        " + describe(m_Stats.shortestWork));
    out.PutLine("Shortest Finished:    " + describe(m_Stats.shortestFinished));
    out.PutLine("Longest Work:         " + describe(m_Stats.longestWork));
    out.PutLine("Longest Finished:     " + describe(m_Stats.longestFinished));
    out.PutLine("Longest Total Time:   " + LongestTotal() + total);
    out.PutLine("Most Tries:           " + MostTries() + tries);
}

void JobHistory::DisplayByEngine(OutStream& out) const
{
    out.Put("All Engines:");
    UID engine;
    for (const WorkIndex& entry : m_Records.byEngine) {
        if (entry.engine != engine) {
            engine = entry.engine;
            DisplayEngineHeading(out, engine, m_Stats.engines, AverageWork(engine));
        }

        out.PutLine("        -- " + entry.name + SFormat(":  try %zu --", entry.run));
        if (const WorkRun* run = m_Records.FindRun(entry.name, entry.run))
            run->Display(out);
        else
            out.PutLine("*** warning ***  could not find connected work in full data: "
                        + entry.name);
        out.PutEOL();
    }
}

void JobHistory::DisplayByUnit(OutStream& out) const
{
    out.PutLine("All Work:");
    out.PutEOL();
    for (const auto& [name, unit] : m_Records.units) {
        out.PutLine("Work:     " + name);
        out.PutLine(SFormat("Status:   %d", unit.LastRun().LastStatus()));
        out.PutLine(SFormat("Tries:    %u", unit.Tries()));
        out.PutLine("Finished: " + unit.FinishedTime().FormatSpan());
        unit.Display(out);
        out.PutEOL();
    }
}

void WorkRun::Dump(OutStream& out, const String& unitName, const String& separator) const
{
    for (const WorkHistoryElement& element : m_Elements) {
        out.PutLine(
            JoinStrings({unitName, m_WorkID.ToString(), element.At().Format(),
                         std::to_string(element.Status()), m_EngineID.ToString(), element.Note()},
                        separator));
    }
}

void WorkHistory::Dump(OutStream& out, const String& unitName, const String& separator) const
{
    for (const WorkRun& run : m_Tries)
        run.Dump(out, unitName, separator);
}

void JobHistory::Dump(OutStream& out, const String& separator) const
{
    for (const auto& [name, unit] : m_Records.units)
        unit.Dump(out, name, separator);
}

}
