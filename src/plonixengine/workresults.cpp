#include "workresults.h"

#include <plonix/job.h>
#include <plonix/workmessages.h>
#include <zelk/calltrace.h>
#include <zelk/log.h>

namespace plonix {

void WorkResults::Keep(std::shared_ptr<Job> unit, int status)
{
    const UID id = unit->ID();
    m_Kept.Lock()->insert_or_assign(id, Result{std::move(unit), status});
}

void WorkResults::Send(const std::shared_ptr<ProcessingWorkMsg>& report, Clock::time_point now)
{
    _CallEntry here;

    m_Master.Send(report);
    RecordSent(report->m_WorkID, report->MessageID(), now);
}

void WorkResults::Resend(Clock::time_point now, Clock::duration age)
{
    for (const auto& [id, result] : Claim(now - age)) {
        if (m_Master.IsQueued(result.messageID)) {
            RecordSent(id, result.messageID, now);
            continue;
        }
        LogInfo("Sending the unacknowledged result of work '" + result.unit->Name() + "' again");
        Send(FinishedWorkMsg::Create(id, result.status), now);
    }
}

map<UID, WorkResults::Result> WorkResults::Claim(Clock::time_point cutoff)
{
    map<UID, Result> due;
    const auto kept = m_Kept.Lock();
    for (auto& [id, result] : *kept) {
        if (!result.messageID || result.sent > cutoff)
            continue;
        due.emplace(id, result);
        result.messageID.Reset();
    }
    return due;
}

void WorkResults::RecordSent(const UID& workID, const UID& messageID, Clock::time_point now)
{
    const auto kept = m_Kept.Lock();
    if (const auto entry = kept->find(workID); entry != kept->end()) {
        entry->second.messageID = messageID;
        entry->second.sent = now;
    }
}

void WorkResults::Forget(const UID& workID)
{
    // The unit is destroyed after the lock has been released.
    const auto forgotten = m_Kept.Lock()->extract(workID);
}

bool WorkResults::IsKept(const UID& workID) const
{
    return m_Kept.Lock()->contains(workID);
}

vector<std::shared_ptr<Job>> WorkResults::KeptUnits() const
{
    vector<std::shared_ptr<Job>> units;
    const auto kept = m_Kept.Lock();
    for (const auto& [id, result] : *kept)
        units.push_back(result.unit);
    return units;
}

}
