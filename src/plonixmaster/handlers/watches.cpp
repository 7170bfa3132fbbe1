// Requests to be notified of events, or of the changes to a job or an engine.

#include <plonix/fileserver.h>
#include <plonix/infomessages.h>
#include <plonix/settingmessages.h>
#include <zelk/application.h>
#include <zelk/file.h>
#include <zelk/log.h>

#include "base/mastermessages.h"
#include "dispatch/dispatchlog.h"
#include "farm/farm.h"
#include "handlers/handlers.h"

namespace plonix {
namespace {

void CreateIfMissing(const Path& file)
{
    try {
        File(file, File::k_Write | File::k_Create).BeginUsing();
    } catch (const Exception&) {
        // It has been logged, and the client gets a null share ID.
    }
}

std::shared_ptr<MasterLogsMsg> MakeMasterLogsMsg()
{
    const Path dispatchLog = DispatchLogPath(Application::GetLogDir());
    CreateIfMissing(dispatchLog);

    const auto message = MasterLogsMsg::Create();
    message->m_Logs["History.log"] = FileServer::Share(Log::s_GlobalLog->Filename());
    message->m_Logs["Dispatch.log"] = FileServer::Share(dispatchLog);
    return message;
}

/// `start` and `stop` describe the two requests in the log.
void ChangeWatches(Farm& farm, const FollowJobMsg& request, const Client& client, const char* start,
                   const char* stop)
{
    if (!client)
        return;

    for (const UID& key : request.m_IDs) {
        if (WouldLog(LogLevel::Debug)) {
            LogDebug(client->Name() + " has requested to " + (request.m_Follow ? start : stop)
                     + ": " + key.ToString());
        }
        if (request.m_Follow)
            farm.watchers.AddWatch(key, client);
        else
            farm.watchers.RemoveWatch(key, client);
    }
}

void OnNotifyOnEventMsg(Farm& farm, const std::shared_ptr<NotifyOnEventMsg>& request,
                        const Client& client)
{
    ChangeWatches(farm, *request, client, "be notified for event", "be not be notified for event");
    if (request->m_Follow && std::ranges::count(request->m_IDs, MasterLogsMsg::TYPE()) > 0)
        farm.host.SendTo(client, MakeMasterLogsMsg());
}

void OnFollowEngineMsg(Farm& farm, const std::shared_ptr<FollowEngineMsg>& request,
                       const Client& client)
{
    ChangeWatches(farm, *request, client, "follow Engine", "stop following Engine");
}

void OnFollowJobMsg(Farm& farm, const std::shared_ptr<FollowJobMsg>& request, const Client& client)
{
    ChangeWatches(farm, *request, client, "follow job", "stop following job");
}

void OnMasterDoNotifyMsg(Farm& farm, const std::shared_ptr<MasterDoNotifyMsg>& message,
                         const Client& sender)
{
    // Any other client could use it to send the watchers whatever it likes.
    if (!sender || sender->ClientType() == k_MasterClient)
        farm.watchers.Notify({message->m_Key}, message->m_Wrapped);
}

}

void InstallWatchHandlers(Farm& farm)
{
    farm.handlers.Add(Route::Local, OnNotifyOnEventMsg);
    farm.handlers.Add(Route::Local, OnFollowEngineMsg);
    farm.handlers.Add(Route::Local, OnFollowJobMsg);
    farm.handlers.Add(Route::Local, OnMasterDoNotifyMsg);
}

}
