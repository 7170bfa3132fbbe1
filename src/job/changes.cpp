// The commands that change, copy or save jobs.

#include <plonix/dispatchmessages.h>
#include <plonix/job.h>
#include <plonix/jobdependencies.h>
#include <plonix/jobfactory.h>
#include <plonix/jobfile.h>
#include <plonix/newjob.h>
#include <plonix/poolmessages.h>
#include <plonix/workmessages.h>

#include "jobcommand.h"
#include "problems.h"

namespace plonix {
namespace {

/// Returns the message that changes the job, or null to leave it alone.
using Change = std::shared_ptr<Message>(Job& job, const JobRequest& request);

template <Change change>
class ChangeCommand final : public BatchCommand {
public:
    using BatchCommand::BatchCommand;

private:
    void OnJob(const std::shared_ptr<Job>& job) override
    {
        if (const std::shared_ptr<Message> message = change(*job, m_Request))
            m_App.Send(message);
    }
};

std::shared_ptr<Message> SetJobStatus(const Job& job, const String& status)
{
    if (!job.IsFinished())
        return JobParameterMsg::Create(job.ID(), p_Status, status);

    ReportWarning("Job '" + job.Name() + "' is already finished. The status cannot be changed.");
    return nullptr;
}

std::shared_ptr<Message> PauseJob(Job& job, const JobRequest&)
{
    LogStatus("Requesting to pause Job: " + job.Name());
    return SetJobStatus(job, std::to_string(JobStatus::Paused));
}

std::shared_ptr<Message> ResumeJob(Job& job, const JobRequest&)
{
    LogStatus("Requesting to resume Job: " + job.Name());
    return SetJobStatus(job, std::to_string(JobStatus::Pending));
}

std::shared_ptr<Message> SetGivenStatus(Job& job, const JobRequest& request)
{
    LogStatus("Trying to set Job " + job.Name() + " status to " + request.argument);
    try {
        return SetJobStatus(job, ReadJobValue(job, p_Status, request.argument, /*pools=*/{}));
    } catch (const Exception& e) {
        ReportError(e.Message());
        Executable::Fail(k_ExitFailure);
        return nullptr;
    }
}

std::shared_ptr<Message> DeleteJob(Job& job, const JobRequest& request)
{
    LogStatus("Requesting to delete Job: " + job.Name());
    const auto message = DeleteJobMsg::Create(job.ID());
    message->m_Immediately = request.argument.Bool();
    return message;
}

std::shared_ptr<Message> DeleteIfFinished(Job& job, const JobRequest& request)
{
    if (!job.IsFinished())
        return nullptr;
    PrintLine("Deleting job: " + job.ID().ToString() + ": " + job.Name());
    return DeleteJob(job, request);
}

std::shared_ptr<Message> PreemptJob(Job& job, const JobRequest& request)
{
    return StopAllWorkMsg::Create(job.ID(), PreemptStatus(request), String());
}

std::shared_ptr<Message> ResetJobFailures(Job& job, const JobRequest&)
{
    return ResetJobFailuresMsg::Create(job.ID());
}

std::shared_ptr<Message> RunCustomCommand(Job& job, const JobRequest& request)
{
    LogStatus("Processing command " + request.argument + " for Job " + job.Name());
    if (!job.ProcessCommand(request.argument, nullptr)) {
        LogWarning("... The command was not recognized by the Job");
        return nullptr;
    }
    // The job has queued its own messages. They have been sent once this harmless one has. A
    // keep-alive would not do, because it is discarded with a broken connection.
    return GetPoolsMsg::Create();
}

class ResubmitCommand final : public BatchCommand {
public:
    using BatchCommand::BatchCommand;

private:
    void OnJob(const std::shared_ptr<Job>& job) override
    {
        m_Copies.push_back(SDuplicateJob(*job, /*copyDistributor=*/true));
        BeginAnew(*m_Copies.back(), *job);
    }

    void OnEnd() override
    {
        PrepareCopies(m_Copies);
        for (const std::shared_ptr<Job>& copy : m_Copies)
            m_App.Send(JobMsg::Create(copy));
        BatchCommand::OnEnd();
    }

    list<std::shared_ptr<Job>> m_Copies;
};

class SaveCommand final : public BatchCommand {
public:
    using BatchCommand::BatchCommand;

private:
    void OnJob(const std::shared_ptr<Job>& job) override { m_File.push_back(job); }

    void OnEnd() override
    {
        // An existing file must not be replaced with an empty one.
        if (!ReceivedAny())
            ReportNoJobs();
        m_App.Finish(ReceivedAny() && TrySave() ? k_ExitSuccess : k_ExitFailure);
    }

    bool TrySave()
    {
        try {
            m_File.SaveJobs(m_Request.argument);
            return true;
        } catch (const Exception& e) {
            ReportError("Cannot save the Jobs: " + m_Request.argument + ": " + ReasonFor(e));
            return false;
        }
    }

    JobFile m_File;
};

class UsurpCommand final : public BatchCommand {
public:
    using BatchCommand::BatchCommand;

private:
    void OnJob(const std::shared_ptr<Job>& job) override
    {
        m_Highest = std::max(m_Highest, job->Priority());
    }

    void OnEnd() override
    {
        const int given = UsurpPriority(m_Request);
        if (given == 0 && !ReceivedAny())
            ReportNoJobs();

        const auto message = UsurpWorkMsg::Create();
        message->m_Priority = static_cast<signed char>(given ? given : std::min(m_Highest, 100));
        m_App.Send(message);
        m_App.Finish();
    }

    int m_Highest = 0;
};

}

const CommandFactory k_NewPause = NewCommand<ChangeCommand<PauseJob>>;
const CommandFactory k_NewResume = NewCommand<ChangeCommand<ResumeJob>>;
const CommandFactory k_NewStatus = NewCommand<ChangeCommand<SetGivenStatus>>;
const CommandFactory k_NewDelete = NewCommand<ChangeCommand<DeleteJob>>;
const CommandFactory k_NewDeleteFinished = NewCommand<ChangeCommand<DeleteIfFinished>>;
const CommandFactory k_NewPreempt = NewCommand<ChangeCommand<PreemptJob>>;
const CommandFactory k_NewResetFailures = NewCommand<ChangeCommand<ResetJobFailures>>;
const CommandFactory k_NewCustomCommand = NewCommand<ChangeCommand<RunCustomCommand>>;
const CommandFactory k_NewResubmit = NewCommand<ResubmitCommand>;
const CommandFactory k_NewSave = NewCommand<SaveCommand>;
const CommandFactory k_NewUsurp = NewCommand<UsurpCommand>;

}
