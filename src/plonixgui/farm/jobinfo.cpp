#include "farm/jobinfo.h"

#include <plonix/job.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "farm/historytimer.h"
#include "farm/pools.h"
#include "farm/refresh.h"
#include "farm/worklist.h"

namespace plonix {
namespace {

constexpr Time k_HistoryKeepTime = std::chrono::seconds(30);

/// How log lines name a job's history.
String HistoryName(const JobInfo& job)
{
    return " history for Job:  {" + job.ID().ToString() + "}  " + job.GetJob()->Name();
}

}

JobInfo::JobInfo(std::shared_ptr<Job> job) : m_ID(job->ID()), m_Job(std::move(job)) {}

JobInfo::State JobInfo::GetState() const
{
    if (WorkList::GetJobCurrentCount(m_ID) > 0)
        return State::Active;
    if (m_Job->IsFinished())
        return State::Finished;
    return m_Job->IsPaused() ? State::Paused : State::Queued;
}

String JobInfo::Status() const
{
    switch (GetState()) {
    case State::Queued: return "Queued";
    case State::Paused: return "Paused";
    case State::Finished: return m_Job->StatusAsString();
    case State::Active: break;
    }

    String prefix;
    if (m_Job->IsFinished())
        prefix = m_Job->StatusAsString() + ": ";
    else if (m_Job->IsPaused())
        prefix = "Paused: ";
    return prefix + std::to_string(WorkList::GetJobCurrentCount(m_ID)) + " Active";
}

String JobInfo::Summary() const
{
    return m_Job->GetParameterString(p_JobSummary);
}

String JobInfo::Pool() const
{
    return GetPoolName(m_Job->Pool());
}

String JobInfo::WaitForString() const
{
    const size_t count = m_Job->GetDependencies().size();
    return SFormat("Waiting for %zu job%s", count, count == 1 ? "" : "s");
}

void JobInfo::HoldHistory()
{
    LogInfo("Locking" + HistoryName(*this));
    ++m_HistoryHolds;
    const bool isKept = IsHistoryKept();
    m_HistoryKeptUntil = Time::CurrentTime() + k_HistoryKeepTime;
    if (!isKept)
        RequestHistory();
}

void JobInfo::ReleaseHistory()
{
    LogInfo("Unlocked" + HistoryName(*this));
    --m_HistoryHolds;
    m_HistoryKeptUntil = Time::CurrentTime() + k_HistoryKeepTime;
}

void JobInfo::RequestHistory()
{
    LogInfo("Requesting" + HistoryName(*this));
    HistoryTimer::Add(m_ID);
    RequestJobHistory(m_ID);
}

bool JobInfo::CheckHistory(Time now)
{
    if (!IsHistoryKept())
        return true;
    if (m_HistoryHolds > 0 || now <= m_HistoryKeptUntil || !m_Job->IsFinished())
        return false;

    LogInfo("Deleting" + HistoryName(*this));
    DropHistory();
    return true;
}

void JobInfo::DropHistory()
{
    m_HistoryKeptUntil = Time();
    m_HasHistory = false;
    JobHistory().Swap(m_History);
    m_HistoryLog = {.version = m_HistoryLog.version + 1, .changedWork = {}};
}

HistoryHold::HistoryHold(std::shared_ptr<JobInfo> job) : m_Job(std::move(job))
{
    if (m_Job)
        m_Job->HoldHistory();
}

void HistoryHold::MoveTo(const std::shared_ptr<JobInfo>& job)
{
    if (job != m_Job)
        *this = HistoryHold(job);
}

HistoryHold::~HistoryHold()
{
    if (m_Job)
        m_Job->ReleaseHistory();
}

}
