#include <plonix/fileserver.h>
#include <plonix/jobmessages.h>

#include "base/startup.h"
#include "process/sharedlogs.h"

namespace plonix {
namespace {

/// Null unless the application is running.
Guarded<std::shared_ptr<SharedLogs>>& TheSharedLogs()
{
    static auto& logs = *new Guarded<std::shared_ptr<SharedLogs>>;
    return logs;
}

void WithdrawLogs(const std::shared_ptr<DeleteJobMsg>& message)
{
    const auto logs = TheSharedLogs().Copy();
    for (const UID& share : logs ? logs->Remove(message->m_JobID) : vector<UID>())
        FileServer::Unshare(share);
}

}

void StartLogSharing(Receiver& library)
{
    const auto isShared = [](const UID& share) { return !FileServer::GetPath(share).Empty(); };
    TheSharedLogs().Exchange(std::make_shared<SharedLogs>(isShared));
    DeleteJobMsg::s_Signal.Connect(&library, WithdrawLogs);
}

void StopLogSharing()
{
    TheSharedLogs().Exchange(nullptr);
}

UID ShareJobLog(const UID& job, const Path& file)
{
    const auto logs = TheSharedLogs().Copy();
    const UID share = logs ? FileServer::Share(file) : UID::Null;
    if (share)
        logs->Add(job, share);
    return share;
}

}
