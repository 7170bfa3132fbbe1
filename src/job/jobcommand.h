#pragma once

#include "jobrequest.h"
#include "tools/toolapp.h"

namespace plonix {

class Job;

/// One run of a command. It is created when the master's products have first arrived, registers its
/// handlers with ToolApp::Handle, and calls ToolApp::Finish when it is done.
///
/// Not thread-safe.
class JobCommand {
public:
    JobCommand(ToolApp& app, const JobRequest& request) : m_App(app), m_Request(request) {}
    virtual ~JobCommand() = default;
    JobCommand(const JobCommand&) = delete;
    JobCommand& operator=(const JobCommand&) = delete;

    /// Asks the master for the answers that are still missing. Called once per connection.
    virtual void Ask() = 0;

protected:
    static void ReportNoJobs();

    ToolApp& m_App;
    const JobRequest& m_Request;
};

/// A command that fetches the request's jobs and handles each of them once, however often the master
/// sends it.
class BatchCommand : public JobCommand {
public:
    BatchCommand(ToolApp& app, const JobRequest& request);

    void Ask() override;

protected:
    virtual void OnJob(const std::shared_ptr<Job>& job) = 0;
    /// The default reports if there was no job, and ends the run.
    virtual void OnEnd();

    bool Received(const UID& job) const { return m_Received.contains(job); }
    bool ReceivedAny() const { return !m_Received.empty(); }

private:
    set<UID> m_Received;
};

template <class Command>
std::unique_ptr<JobCommand> NewCommand(ToolApp& app, const JobRequest& request)
{
    return std::make_unique<Command>(app, request);
}

// listings.cpp
extern const CommandFactory k_NewList, k_NewCount, k_NewInfo, k_NewQuery, k_NewProductInfo;
// changes.cpp
extern const CommandFactory k_NewPause, k_NewResume, k_NewStatus, k_NewDelete, k_NewDeleteFinished,
    k_NewResubmit, k_NewSave, k_NewPreempt, k_NewUsurp, k_NewResetFailures, k_NewCustomCommand;
// reports.cpp
extern const CommandFactory k_NewHistory, k_NewDispatchLog, k_NewReportStatus, k_NewFailures,
    k_NewFailedEngines;
// archives.cpp
extern const CommandFactory k_NewArchived, k_NewRevive, k_NewDeleteArchive;
// waitfor.cpp
extern const CommandFactory k_NewWaitFor;

}
