#include "jobcommand.h"

#include <plonix/infomessages.h>
#include <plonix/job.h>
#include <plonix/jobmessages.h>

#include "tools/output.h"

namespace plonix {

void JobCommand::ReportNoJobs()
{
    PrintLine("No Jobs found");
}

BatchCommand::BatchCommand(ToolApp& app, const JobRequest& request) : JobCommand(app, request)
{
    app.Handle<JobMsg>([this](const JobMsg& message) {
        if (m_Received.insert(message.m_Job->ID()).second)
            OnJob(message.m_Job);
    });
    app.Handle<EndJobInfoMsg>([this](auto&) { OnEnd(); });
}

void BatchCommand::Ask()
{
    const auto message = GetJobInfoMsg::Create();
    std::ranges::set_difference(m_Request.ids, m_Received, std::back_inserter(message->m_IDs));
    m_App.Send(message);
}

void BatchCommand::OnEnd()
{
    if (!ReceivedAny())
        ReportNoJobs();
    m_App.Finish();
}

}
