// The command that follows jobs until they have finished.

#include <plonix/infomessages.h>
#include <plonix/job.h>
#include <plonix/jobmessages.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "jobcommand.h"
#include "tools/output.h"

namespace plonix {
namespace {

class WaitForCommand final : public JobCommand {
public:
    WaitForCommand(ToolApp& app, const JobRequest& request) : JobCommand(app, request)
    {
        app.Handle<JobMsg>([this](const JobMsg& message) { OnJob(*message.m_Job); });
        app.Handle<FinishedJobMsg>(
            [this](const JobMsg& message) { FinishedWaiting(*message.m_Job); });
        app.Handle<DeleteJobMsg>([this](const DeleteJobMsg& message) { OnGone(message.m_JobID); });
        app.Handle<EndJobInfoMsg>([this](auto&) { OnEnd(); });
    }

    void Ask() override
    {
        // Subscribes first, so that no change after the answer is missed.
        const auto follow = FollowJobMsg::Create();
        std::ranges::set_difference(m_Request.ids, m_Ended, std::back_inserter(follow->m_IDs));
        const auto question = GetJobInfoMsg::Create();
        question->m_IDs = follow->m_IDs;

        m_BatchEnded = false;
        m_App.Send(follow);
        m_App.Send(question);
    }

private:
    void OnJob(const Job& job)
    {
        if (job.IsFinished())
            return FinishedWaiting(job);
        if (m_Ended.contains(job.ID()))
            return;

        // Updates are announced, but not the same answer after a reconnection.
        if (m_Awaited.insert(job.ID()).second || m_BatchEnded) {
            LogSystem("Waiting for Job: " + job.Name());
            PrintLine("Waiting for Job: " + job.Name());
        }
    }

    void FinishedWaiting(const Job& job)
    {
        if (m_Ended.contains(job.ID()))
            return;

        LogSystem("... Job '" + job.Name() + "' Finished!");
        PrintLine("Job '" + job.Name() + "' Finished.\n    " + job.StatusAsString()
                  + SFormat(" (%d)\n", job.Status()));
        if (job.IsFailed())
            Executable::Fail(k_ExitFailure);
        StopWaitingFor(job.ID());
    }

    void OnGone(const UID& job)
    {
        if (!m_Awaited.contains(job))
            return;
        LogSystem("... Job {" + job.ToString() + "} has been deleted");
        StopWaitingFor(job);
    }

    void OnEnd()
    {
        if (m_Awaited.empty() && m_Ended.empty())
            ReportNoJobs();
        m_BatchEnded = true;
        FinishIfComplete();
    }

    void StopWaitingFor(const UID& job)
    {
        m_Awaited.erase(job);
        m_Ended.insert(job);
        FinishIfComplete();
    }

    void FinishIfComplete()
    {
        if (m_BatchEnded && m_Awaited.empty())
            m_App.Finish();
    }

    set<UID> m_Awaited;
    set<UID> m_Ended;
    bool m_BatchEnded = false;
};

}

const CommandFactory k_NewWaitFor = NewCommand<WaitForCommand>;

}
