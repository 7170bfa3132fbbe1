#include "farm/historytimer.h"

#include "farm/jobinfo.h"
#include "farm/joblist.h"

namespace plonix {
namespace {

set<UID>& Jobs()
{
    static auto& jobs = *new set<UID>;
    return jobs;
}

}

void HistoryTimer::Add(const UID& job)
{
    Jobs().insert(job);
}

void HistoryTimer::OnTimer(Time now)
{
    for (const UID& id : Jobs()) {
        const std::shared_ptr<JobInfo> job = JobList::FindJobInfo(id);
        if (!job || job->CheckHistory(now)) {
            Jobs().erase(id);
            return;
        }
    }
}

}
