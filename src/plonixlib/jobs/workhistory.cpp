#include <plonix/workhistory.h>

#include <algorithm>

#include <plonix/job.h>
#include <plonix/jobhistory.h>

namespace plonix {

constinit const WorkRun WorkRun::Null;

void WorkRun::From(const UID& work, const UID& engine)
{
    m_WorkID = work;
    m_EngineID = engine;
}

RunStatus WorkRun::Append(const Job& job, const WorkHistoryElement& element)
{
    if (element.Status() != JobStatus::Changed)
        m_Status = element.Status();
    ReadLogLocation(element.Note());
    return Process(job, m_Elements.emplace_back(element));
}

void WorkRun::Append(const WorkRun& other)
{
    m_Elements.insert(m_Elements.end(), other.begin(), other.end());
    m_LogID = other.m_LogID;
    m_LogPath = other.m_LogPath;
    m_StartTime = other.m_StartTime;
    m_FinishTime = other.m_FinishTime;
    m_Status = other.m_Status;
}

RunStatus WorkRun::Process(const Job& job, const WorkHistoryElement& element)
{
    if (element.Status() == JobStatus::InProgress) {
        m_StartTime = element.At();
        m_FinishTime = Time(); // a try that was given up as lost can turn out to be running
        m_LocalStartTime = Time::CurrentTime();
        return RunStart;
    }
    if (!m_StartTime || job.IsStarted(element.Status()))
        return RunNoChange;

    m_FinishTime = element.At();
    m_LocalStartTime = Time();
    return job.IsFinished(element.Status()) ? RunFinish : RunRequeue;
}

void WorkRun::ReadLogLocation(const String& note)
{
    constexpr std::string_view servedLog = "Served Log: ";
    constexpr std::string_view logFile = "Log: ";

    if (note.StartsWith(servedLog))
        m_LogID = note.Mid(servedLog.size());
    else if (note.StartsWith(logFile))
        m_LogPath = Path(note.Mid(logFile.size())).TranslateToLocal();
}

Time WorkRun::RunTime() const
{
    if (!m_StartTime)
        return {};
    if (m_FinishTime)
        return m_FinishTime - m_StartTime;
    return Time::CurrentTime() - (m_LocalStartTime ? m_LocalStartTime : m_StartTime);
}

const String& WorkRun::LastNote() const
{
    return m_Elements.empty() ? String::Null : m_Elements.back().Note();
}

RunStatus WorkHistory::Append(const Job& job, const UID& work, const UID& engine,
                              const WorkHistoryElement& element, size_t& index)
{
    index = FindWork(work);
    if (index == k_NoTry) {
        index = m_Tries.size();
        OpenTry(job, work, engine);
    }

    const RunStatus status = m_Tries[index].Append(job, element);
    if (status == RunFinish)
        m_FinishedTime = m_Tries[index].RunTime();
    return status;
}

void WorkHistory::OpenTry(const Job& job, const UID& work, const UID& engine)
{
    if (!m_Tries.empty() && job.IsStarted(LastRun().LastStatus())) {
        m_Tries.back().Append(job,
                              {JobStatus::Lost, LastRun().LastElementTime(),
                               "No record of run termination: considering this work lost"});
    }
    m_Tries.emplace_back().From(work, engine);
}

size_t WorkHistory::FindWork(const UID& work) const
{
    for (size_t i = m_Tries.size(); i-- > 0;) {
        if (m_Tries[i].WorkID() == work)
            return i;
    }
    return k_NoTry;
}

const WorkRun& WorkHistory::FirstRunOf(const UID& work) const
{
    const auto run = std::ranges::find(m_Tries, work, &WorkRun::WorkID);
    return run == m_Tries.end() ? WorkRun::Null : *run;
}

Time WorkHistory::TotalTime() const
{
    Time total;
    for (const WorkRun& run : m_Tries)
        total += run.RunTime();
    return total;
}

Time WorkHistory::TotalTime(JobHistory& history, const String& unitName) const
{
    const Time total = TotalTime();
    if (unitName == k_DontUpdateLongestTotal)
        return total;

    JobHistory::Statistics& stats = history.m_Stats;
    if (stats.longestTotal.Empty() || stats.longestTotal == unitName
        || (stats.longestTotalTime && stats.longestTotalTime < total)) {
        stats.longestTotal = unitName;
        // The total of an unfinished unit still grows, so it is computed on demand.
        stats.longestTotalTime = m_FinishedTime ? total : Time();
    }
    return total;
}

Time EngineWorkStats::AverageFinish() const
{
    return finishedCount ? Time(finishTime.TotalMilliseconds() / finishedCount) : Time();
}

void EngineWorkStats::ProcessFinished(Time duration, bool finished)
{
    workTime += duration;
    runStart = Time();
    if (finished) {
        finishTime += duration;
        ++finishedCount;
    }
}

}
