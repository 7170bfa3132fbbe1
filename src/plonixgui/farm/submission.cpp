#include "farm/submission.h"

#include <algorithm>

#include <plonix/job.h>
#include <plonix/jobmessages.h>
#include <plonix/messenger.h>
#include <zelk/calltrace.h>
#include <zelk/log.h>

namespace plonix {
namespace {

struct Submission {
    std::shared_ptr<JobMsg> message; // packed, so later changes to the job do not matter
    Submissions::Clock::time_point sent;
};

map<UID, Submission>& Unreported()
{
    static auto& submissions = *new map<UID, Submission>;
    return submissions;
}

void Send(const std::shared_ptr<JobMsg>& message)
{
    Messenger::Send(message);
    Unreported().insert_or_assign(message->m_Job->ID(),
                                  Submission{message, Submissions::Clock::now()});
}

}

void SubmitJob(const std::shared_ptr<Job>& job)
{
    _CallEntry here;

    Send(JobMsg::Create(job));
}

void Submissions::OnJobReported(const UID& job)
{
    Unreported().erase(job);
}

void Submissions::OnDisconnected(Clock::time_point now)
{
    std::erase_if(Unreported(), [&](const auto& entry) {
        return now - entry.second.sent > Messenger::LostClientTimeout();
    });
}

void Submissions::Resend()
{
    _CallEntry here;

    // Sending can change the table.
    vector<Submission> submissions;
    for (const auto& [id, submission] : Unreported())
        submissions.push_back(submission);
    // A job would not wait for one that the master does not know yet.
    std::ranges::sort(submissions, {}, &Submission::sent);

    for (const Submission& submission : submissions) {
        const Job& job = *submission.message->m_Job;
        LogWarning("The master has not received Job {" + job.ID().ToString() + "} '" + job.Name()
                   + "'. Sending it again");
        Send(submission.message);
    }
}

size_t Submissions::Count()
{
    return Unreported().size();
}

void Submissions::Clear()
{
    Unreported().clear();
}

}
