#include <plonix/clientmessages.h>
#include <plonix/dispatchmessages.h>
#include <plonix/jobmessages.h>
#include <plonix/workevents.h>
#include <zelk/log.h>

#include "dispatch/stagger.h"
#include "farm.h"
#include "handlers/handlers.h"

namespace plonix {
namespace {

void OnWatchJobDispatchMsg(Farm& farm, const std::shared_ptr<WatchJobDispatchMsg>& message,
                           const Client& client)
{
    if (client)
        farm.dispatcher.WatchJob(message->m_ID, client->ID());
    LogInfo(NameOf(client) + " requested to watch dispatch from Job: " + message->m_ID.ToString());
}

void OnWatchEngineDispatchMsg(Farm& farm, const std::shared_ptr<WatchEngineDispatchMsg>& message,
                              const Client& client)
{
    if (client)
        farm.dispatcher.WatchEngine(message->m_ID, client->ID());
    LogInfo(NameOf(client)
            + " requested to watch dispatch from Engine: " + message->m_ID.ToString());
}

void OnReportJobStatusMsg(Farm& farm, const std::shared_ptr<ReportJobStatusMsg>& message,
                          const Client& client)
{
    const UID& id = message->m_ID;
    LogInfo(NameOf(client) + " requested to see dispatch status from Job: " + id.ToString());

    const auto job = farm.jobs.FindPublished(id);
    if (!job) {
        LogWarning("... job not found!");
        farm.host.SendTo(client, DeleteJobMsg::Create(id));
        return;
    }
    farm.host.SendTo(client,
                     DispatchResultMsg::Create(id, job->GetDistributor().ReportStatus(*job)));
}

}

void InstallDispatchHandlers(Farm& farm)
{
    farm.handlers.Add(Route::Primary, OnWatchJobDispatchMsg);
    farm.handlers.Add(Route::Primary, OnWatchEngineDispatchMsg);
    farm.handlers.Add(Route::Primary, OnReportJobStatusMsg);

    FinishedJobEvt::AddHandler(&farm.eventReceiver, [&farm](FinishedJobEvt& event) {
        if (event.job)
            farm.dispatcher.LastDispatches().JobFinished(event.job->ID());
    });
    WorkFinishedEvt::AddHandler(&farm.eventReceiver, [&farm](WorkFinishedEvt& event) {
        if (event.work) {
            farm.dispatcher.LastDispatches().WorkFinished(event.work->Parent(), event.work->ID(),
                                                          event.engine.ID());
        }
    });
}

}
