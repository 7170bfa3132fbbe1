#include <plonix/appevents.h>
#include <plonix/clientmessages.h>
#include <plonix/dispatchmessages.h>
#include <plonix/jobmessages.h>
#include <plonix/workevents.h>
#include <zelk/log.h>

#include "dispatch/stagger.h"
#include "dispatch/wolthread.h"
#include "farm/farm.h"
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

void ConnectLastDispatches(JobLastDispatchMap& dispatches, Receiver* receiver)
{
    FinishedJobEvt::AddHandler(receiver, [&](FinishedJobEvt& event) {
        if (event.job)
            dispatches.JobFinished(event.job->ID());
    });
    WorkFinishedEvt::AddHandler(receiver, [&](WorkFinishedEvt& event) {
        if (event.work)
            dispatches.WorkFinished(event.work->Parent(), event.work->ID(), event.engine.ID());
    });
}

void ConnectWakeOnLan(WOLThread& thread, Receiver* receiver)
{
    PrimaryMasterStartupEvt::AddHandler(receiver, [&](Event&) { thread.StartWOL(); });
    PrimaryMasterCleanupEvt::AddHandler(receiver, [&](Event&) { thread.StopWOL(); });
    PlonixClientAppCleanupEvt::AddHandler(receiver, [&](Event&) { thread.StopWOL(); });
    NewJobEvt::AddHandler(receiver, [&](NewJobEvt& event) {
        if (event.job)
            thread.AddJob(event.job->ID());
    });
}

}

void InstallDispatchHandlers(Farm& farm)
{
    farm.handlers.Add(Route::Primary, OnWatchJobDispatchMsg);
    farm.handlers.Add(Route::Primary, OnWatchEngineDispatchMsg);
    farm.handlers.Add(Route::Primary, OnReportJobStatusMsg);

    ConnectLastDispatches(farm.dispatcher.LastDispatches(), &farm.eventReceiver);
    ConnectWakeOnLan(farm.dispatcher.WakeOnLan(), &farm.eventReceiver);
}

}
