// The commands that print what the master has recorded about the named jobs.

#include <plonix/dispatchmessages.h>
#include <plonix/failures.h>
#include <plonix/infomessages.h>
#include <plonix/job.h>
#include <plonix/jobmessages.h>
#include <zelk/console.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "jobcommand.h"
#include "tools/output.h"

namespace plonix {
namespace {

/// A history that the master has to load arrives after the end of the batch.
class HistoryCommand final : public BatchCommand {
public:
    HistoryCommand(ToolApp& app, const JobRequest& request) : BatchCommand(app, request)
    {
        app.Handle<JobHistoryMsg>([this](const JobHistoryMsg& message) { OnHistory(message); });
        app.Handle<DeleteJobMsg>([this](const DeleteJobMsg& message) {
            m_Awaited.erase(message.m_JobID);
            FinishIfComplete();
        });
    }

    void Ask() override
    {
        // Following the jobs reveals a deletion during the load, after which no history comes.
        const auto follow = FollowJobMsg::Create();
        follow->m_IDs.assign(m_Awaited.begin(), m_Awaited.end());
        const auto question = GetJobInfoMsg::Create();
        question->m_IDs = follow->m_IDs;
        question->m_History = true;

        m_App.Send(follow);
        m_App.Send(question);
    }

private:
    void OnJob(const std::shared_ptr<Job>& job) override { m_Awaited.insert(job->ID()); }

    void OnEnd() override
    {
        if (!ReceivedAny())
            return BatchCommand::OnEnd();
        m_BatchEnded = true;
        std::erase_if(m_Awaited, [this](const UID& job) { return !Received(job); });
        FinishIfComplete();
    }

    void OnHistory(const JobHistoryMsg& message)
    {
        if (!m_Awaited.erase(message.m_JobID))
            return;

        LogInfo("Handling JobHistoryMsg for: " + message.m_JobID.ToString());
        PrintLine("Job ID: " + message.m_JobID.ToString());
        Display(message.m_History);
        if (!m_Awaited.empty())
            LogStatus(SFormat("Waiting for %zu jobs", m_Awaited.size()));
        FinishIfComplete();
    }

    void Display(const JobHistory& history) const
    {
        if (!m_Request.layout.header)
            return history.Display(stdOut, m_Request.byEngine);

        const char* separator = m_Request.layout.format == Format::Tab ? "\t" : ",";
        PrintLine(
            JoinStrings({"Name", "Work ID", "Time", "Status", "Engine ID", "Note"}, separator));
        history.Dump(stdOut, separator);
    }

    void FinishIfComplete()
    {
        if (!m_BatchEnded || !m_Awaited.empty())
            return;
        LogStatus("All expected history received");
        m_App.Finish();
    }

    set<UID> m_Awaited = m_Request.ids;
    bool m_BatchEnded = false;
};

/// Sends one `Question` per job and prints the answers.
template <class Question>
class ReportCommand final : public JobCommand {
public:
    ReportCommand(ToolApp& app, const JobRequest& request) : JobCommand(app, request)
    {
        app.Handle<DispatchResultMsg>([this](const DispatchResultMsg& message) {
            OnAnswer(message.m_ID, "Report for " + message.m_ID.ToString() + "\n" + message.m_Text);
        });
        app.Handle<DeleteJobMsg>(
            [this](const DeleteJobMsg& message) { OnAnswer(message.m_JobID, std::nullopt); });
    }

    void Ask() override
    {
        if (m_Awaited.empty()) {
            PrintLine("Invalid Job ID");
            m_App.Finish();
        }
        for (const UID& job : m_Awaited)
            m_App.Send(Question::Create(job));
    }

private:
    /// An unknown job has no report.
    void OnAnswer(const UID& job, const std::optional<String>& report)
    {
        if (!m_Awaited.erase(job))
            return;
        if (report) {
            PrintLine(*report);
            m_Reported = true;
        }

        LogDebug(SFormat("Remaining jobs: %zu", m_Awaited.size()));
        if (!m_Awaited.empty())
            return;
        if (!m_Reported)
            ReportNoJobs();
        m_App.Finish();
    }

    set<UID> m_Awaited = m_Request.ids;
    bool m_Reported = false;
};

template <void show(const Job&)>
class FailuresCommand final : public BatchCommand {
public:
    using BatchCommand::BatchCommand;

    void Ask() override
    {
        // The library restores the answer into Failures before the first job arrives.
        m_App.Send(GetFailureArchiveMsg::Create());
        BatchCommand::Ask();
    }

private:
    void OnJob(const std::shared_ptr<Job>& job) override { show(*job); }
};

void ShowFailures(const Job& job)
{
    const Failures::FailureItem counts = Failures::JobFailureCounts(job.ID());
    PrintLine(
        job.ID().ToString()
        + SFormat(": %llu\ttotal: %llu", counts.failures, counts.failures + counts.resetFailures));
}

void ShowFailedEngines(const Job& job)
{
    String text = "Engines that failed on " + job.ID().ToString() + ": " + job.Name() + "\n";
    for (const UID& engine : Failures::EnginesFailedOnJob(job.ID()))
        text += engine.ToString() + "\n";
    PrintLine(text);
}

}

const CommandFactory k_NewHistory = NewCommand<HistoryCommand>;
const CommandFactory k_NewDispatchLog = NewCommand<ReportCommand<WatchJobDispatchMsg>>;
const CommandFactory k_NewReportStatus = NewCommand<ReportCommand<ReportJobStatusMsg>>;
const CommandFactory k_NewFailures = NewCommand<FailuresCommand<ShowFailures>>;
const CommandFactory k_NewFailedEngines = NewCommand<FailuresCommand<ShowFailedEngines>>;

}
