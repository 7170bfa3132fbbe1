#include "farm/refresh.h"

#include <atomic>
#include <utility>

#include <plonix/dispatchmessages.h>
#include <plonix/enginemessages.h>
#include <plonix/infomessages.h>
#include <plonix/messenger.h>
#include <plonix/poolmessages.h>
#include <plonix/settingmessages.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "farm/enginelist.h"
#include "farm/farmstatus.h"
#include "farm/joblist.h"
#include "farm/mastersettings.h"
#include "farm/pools.h"
#include "farm/submission.h"
#include "farm/worklist.h"

namespace plonix {
namespace {

/// Finds the answer to the latest request for all records. The master answers in the order of the
/// requests, and begins and ends each answer with the same messages.
class Answers {
public:
    void Expect(bool all)
    {
        ++m_Requested;
        if (all)
            m_All = m_Requested;
    }

    bool IsWaitingForAll() const { return m_All > 0; }
    bool IsNextForAll() const { return m_All > 0 && m_Ended + 1 == m_All; }

    /// Returns true if the answer with all records has ended.
    bool End()
    {
        if (++m_Ended != m_All)
            return false;
        m_All = 0;
        return true;
    }

private:
    uint64 m_Requested = 0;
    uint64 m_Ended = 0;
    uint64 m_All = 0; // the number of the latest request for all records, until it is answered
};

std::atomic<bool> s_Connected = false;
bool s_Resend = true; // until the master has reported all its jobs in this connection
Answers s_EngineAnswers;
Answers s_JobAnswers;

void RequestAllEngines()
{
    const auto request = GetEngineInfoMsg::Create();
    request->AddAll();
    request->m_Options = true;
    Messenger::Send(request);
    s_EngineAnswers.Expect(/*all=*/true);
}

void RequestAllJobs()
{
    const auto request = GetJobInfoMsg::Create();
    request->AddAll();
    request->m_Work = true;
    Messenger::Send(request);
    s_JobAnswers.Expect(/*all=*/true);
}

void RequestOneJob(const UID& job, bool work, bool history)
{
    if (!s_Connected)
        return;
    const auto request = GetJobInfoMsg::Create();
    request->AddID(job);
    request->m_Work = work;
    request->m_History = history;
    Messenger::Send(request);
    s_JobAnswers.Expect(/*all=*/false);
}

void SubscribeToChanges()
{
    const auto request = NotifyOnEventMsg::Create();
    request->AddAll();
    request->AddID(MasterLogsMsg::TYPE());
    request->AddID(EngineHistoryElementMsg::TYPE());
    Messenger::Send(request);
}

}

void RefreshData()
{
    _CallEntry here;

    LogStatus("Requesting all data from Master");
    MasterSettings::BeginReport();
    Pools::BeginReport();
    EngineList::BeginReport();
    JobList::BeginReport();
    WorkList::BeginReport();

    SubscribeToChanges();
    Messenger::Send(GetMasterOptionsMsg::Create());
    Messenger::Send(GetMasterLimitsMsg::Create());
    Messenger::Send(GetMasterRestrictionsMsg::Create());
    Messenger::Send(GetDefaultEngineMsg::Create());
    Messenger::Send(GetFailureArchiveMsg::Create());
    Messenger::Send(GetPoolsMsg::Create());
    RequestAllEngines();
    RequestAllJobs();
}

bool HasConnection()
{
    return s_Connected;
}

bool IsRefreshing()
{
    return s_EngineAnswers.IsWaitingForAll() || s_JobAnswers.IsWaitingForAll();
}

void ClearFarmData()
{
    LogStatus("Clearing all data");
    WorkList::Clear();
    JobList::Clear();
    EngineList::Clear();
    Pools::Clear();
    MasterSettings::Clear();
    FarmStatus::Clear(); // nothing is known, which is not the same as an empty farm
}

void RequestJob(const UID& job)
{
    RequestOneJob(job, /*work=*/true, /*history=*/false);
}

void RequestJobHistory(const UID& job)
{
    RequestOneJob(job, /*work=*/false, /*history=*/true);
}

void RequestEngineHistory(const UID& engine)
{
    if (!s_Connected)
        return;
    const auto request = GetEngineInfoMsg::Create();
    request->AddID(engine);
    request->m_History = true;
    Messenger::Send(request);
    s_EngineAnswers.Expect(/*all=*/false);
}

void Refresh::OnConnected()
{
    s_Connected = true;
    s_EngineAnswers = {};
    s_JobAnswers = {};
    EngineList::ForgetSent();
    RefreshData();
}

void Refresh::OnConnectionLost()
{
    // A later request would stay queued, and the next connection would take its answer for that about
    // all records.
    s_Connected = false;
    Messenger::PurgeMessageQueues();
}

void Refresh::OnDisconnected(Submissions::Clock::time_point now)
{
    s_Connected = false;
    // Before its full report has ended, the master may not even have received them.
    if (!std::exchange(s_Resend, true))
        Submissions::OnDisconnected(now);
}

bool Refresh::OnStartEngineInfo()
{
    // The answers about pools and settings have all arrived. The master does not answer if it has no
    // limits or no restrictions.
    if (!s_EngineAnswers.IsNextForAll())
        return false;
    Pools::EndReport();
    return MasterSettings::EndReport();
}

void Refresh::OnEndEngineInfo()
{
    if (!s_EngineAnswers.End())
        return;
    EngineList::EndReport();
    EngineList::RenewHistories();
}

void Refresh::OnEndJobInfo()
{
    if (!s_JobAnswers.End())
        return;
    WorkList::EndReport();
    JobList::EndReport();
    JobList::RenewHistories();
    // During a connection, only a job that the master has refused is missing.
    if (std::exchange(s_Resend, false))
        Submissions::Resend();
    LogStatus(SFormat("Received all data from Master: %llu Jobs, %llu Engines, %zu Work",
                      JobList::GetCounts().total, EngineList::GetCounts().total,
                      WorkList::GetCount()));
}

}
