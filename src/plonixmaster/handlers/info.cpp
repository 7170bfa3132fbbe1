// The handlers that answer questions about jobs and engines.

#include <plonix/clientmessages.h>
#include <plonix/infomessages.h>
#include <zelk/calltrace.h>
#include <zelk/log.h>

#include "farm/farm.h"
#include "handlers/handlers.h"
#include "lifecycle/answers.h"

namespace plonix {
namespace {

void OnQueryJobsMsg(Farm& farm, const std::shared_ptr<QueryJobsMsg>& message, const Client& client)
{
    _CallEntry here;

    const String asker = NameOf(client);
    LogDebug(asker + " querying for jobs");
    const Query& query = message->m_Query;
    const bool matchesAll = query.elements.empty() && query.queries.empty();

    Answer(farm, client, StartJobInfoMsg::Create());
    for (const UID& id : farm.jobs.GetAllJobs()) {
        const auto job = farm.jobs.FindPublished(id);
        if (!job || !(matchesAll || job->Found(query)))
            continue;
        if (WouldLog(LogLevel::Debug))
            LogDebug(asker + " query matched job: " + job->Name());
        SendJobTo(farm, id, client);
    }
    Answer(farm, client, EndJobInfoMsg::Create());
}

void OnGetJobInfoMsg(Farm& farm, const std::shared_ptr<GetJobInfoMsg>& message,
                     const Client& client)
{
    _CallEntry here;

    const String request = NameOf(client) + " requested info for ";
    const Details details{.work = message->m_Work, .history = message->m_History};

    Answer(farm, client, StartJobInfoMsg::Create());
    for (const UID& id : message->m_IDs) {
        if (id == UID::Full) {
            LogDebug(request + "all jobs");
            for (const UID& job : farm.jobs.GetAllJobs())
                SendJobTo(farm, job, client, details);
        } else if (const auto job = farm.jobs.FindPublished(id)) {
            LogDebug(request + "job " + job->Name());
            SendJobTo(farm, id, client, details);
        } else {
            LogWarning(request + "unknown job: " + id.ToString());
            AnswerJobIsGone(farm, id, client);
        }
    }
    Answer(farm, client, EndJobInfoMsg::Create());
}

void OnGetEngineInfoMsg(Farm& farm, const std::shared_ptr<GetEngineInfoMsg>& message,
                        const Client& client)
{
    _CallEntry here;

    const String request = NameOf(client) + " requested info for ";
    const Details details{message->m_Options, message->m_Work, message->m_History};

    Answer(farm, client, StartEngineInfoMsg::Create());
    for (const UID& id : message->m_IDs) {
        if (id == UID::Full) {
            LogDebug(request + "all engines");
            for (const auto& engine : farm.engines.GetAllEngines())
                SendEngineTo(farm, engine->ID(), client, details);
        } else if (const auto engine = farm.engines.Find(id)) {
            LogDebug(request + "engine " + engine->Name());
            SendEngineTo(farm, id, client, details);
        } else {
            LogWarning(request + "unknown engine: " + id.ToString());
        }
    }
    Answer(farm, client, EndEngineInfoMsg::Create());
}

}

void InstallInfoHandlers(Farm& farm)
{
    farm.handlers.Add(Route::Local, OnQueryJobsMsg);
    farm.handlers.Add(Route::Local, OnGetJobInfoMsg);
    farm.handlers.Add(Route::Local, OnGetEngineInfoMsg);
}

}
