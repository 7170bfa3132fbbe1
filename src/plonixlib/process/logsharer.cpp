#include <plonix/fileserver.h>
#include <plonix/handlerlist.h>
#include <plonix/jobmessages.h>
#include <zelk/libstatic.h>

#include "process/sharedlogs.h"

namespace plonix {

namespace {

/// Keeps the program's SharedLogs while the application runs, and withdraws a deleted job's shares.
class LogSharer : public LibStatic, public Receiver {
public:
    LogSharer() : LibStatic("_LogSharer") {}

    UID Share(const UID& job, const Path& file)
    {
        const auto logs = m_Logs.Copy();
        const UID share = logs ? FileServer::Share(file) : UID::Null;
        if (share)
            logs->Add(job, share);
        return share;
    }

private:
    void OnLibStartup(CommandLine&) override
    {
        m_Logs.Exchange(std::make_shared<SharedLogs>());
        DeleteJobMsg::s_Signal.Connect(this, &LogSharer::JobDeleted);
    }

    void OnLibCleanup() override
    {
        DisconnectAll();
        m_Logs.Exchange(nullptr);
    }

    void JobDeleted(const std::shared_ptr<DeleteJobMsg>& message)
    {
        for (const UID& share : m_Logs.Copy()->Remove(message->m_JobID))
            FileServer::Unshare(share);
    }

    Guarded<std::shared_ptr<SharedLogs>> m_Logs; // null unless the application is running
};

LogSharer& s_LogSharer = *new LogSharer;

}

UID ShareJobLog(const UID& job, const Path& file)
{
    return s_LogSharer.Share(job, file);
}

}
