#include "announce.h"

#include <plonix/distributornames.h>
#include <plonix/engineevents.h>
#include <plonix/enginemessages.h>
#include <plonix/infomessages.h>
#include <plonix/job.h>
#include <plonix/jobevents.h>
#include <plonix/jobfactory.h>
#include <plonix/localcopies.h>
#include <plonix/settingmessages.h>
#include <plonix/setupoptions.h>
#include <plonix/workmessages.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "enginerecord.h"
#include "workthreads.h"

namespace plonix {
namespace {

/// To the master a unit is in progress until its result arrives, even if it has ended here.
std::shared_ptr<Job> CopyAsRunning(const std::shared_ptr<Job>& unit)
{
    if (!JobFactory::GetProduct(unit->Type()))
        return unit; // a job cannot be copied without its product

    const std::shared_ptr<Job> copy = SDuplicateJob(*unit, /*copyDistributor=*/false);
    if (!copy->IsStarted())
        copy->SetStatus(JobStatus::InProgress);
    return copy;
}

/// The first reports may have been lost with the old connection. They must precede the results.
void ReportPartialImages(MasterLink& master, const vector<std::shared_ptr<Job>>& units)
{
    for (const std::shared_ptr<Job>& unit : units) {
        if (const String image = unit->Get(p_SharedOutput); !image.Empty())
            master.SendFirst(WorkParameterChangedMsg::Create(unit->ID(), p_SharedOutput, image));
    }
}

void Subscribe(MasterLink& master)
{
    const auto options = GetMasterOptionsMsg::Create();
    options->m_Names = {o_OutputFileCleanup};
    master.Send(options);

    const auto events = NotifyOnEventMsg::Create();
    events->m_IDs = {NewJobEvt::TYPE(),      EngineDefaultChangedEvt::TYPE(),
                     JobUpdatedEvt::TYPE(),  JobParameterChangedEvt::TYPE(),
                     FinishedJobEvt::TYPE(), DeletingJobEvt::TYPE()};
    master.Send(events);
}

/// Jobs can have ended while this worker was off or asleep. WorkHandlers handles the answer.
void AskAboutLocalCopies(MasterLink& master)
{
    Query query{Query::Combination::Any, {}, {}};
    for (const UID& job : localcopies::GetJobs()) {
        query.elements.push_back(
            {p_ID, /*negate=*/false, SearchElement::Operation::Equals, job.ToString()});
    }
    if (!query.elements.empty()) // an empty query returns all jobs
        master.Send(QueryJobsMsg::Create(query));
}

}

void AnnounceEngine(MasterLink& master, EngineRecord& engine, WorkThreads& threads)
{
    _CallEntry here;

    // Asked first, so that the inherited settings arrive before any unit of work that needs them.
    master.SendFirst(GetDefaultEngineMsg::Create());

    // Queued before the units are listed, although sent after the list: an acknowledgement from the
    // old connection could otherwise remove the result of a listed unit, which would never end.
    threads.Results().Resend(WorkResults::Clock::now(), /*age=*/{});

    LogDebug("Engine has connected: sending engine connect message ");
    const vector<std::shared_ptr<Job>> units = threads.Units();
    const auto connect = EngineConnectMsg::Create(engine.GoOnline());
    for (const std::shared_ptr<Job>& unit : units)
        connect->AddWork(CopyAsRunning(unit));
    master.SendFirst(connect);
    ReportPartialImages(master, units);
    LogStatus(SFormat("PlonixEngine connecting to Master with %zu jobs", units.size()));

    Subscribe(master);
    AskAboutLocalCopies(master);
}

}
