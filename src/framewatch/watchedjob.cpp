#include "watchedjob.h"

#include <plonix/distributornames.h>
#include <plonix/framenumbering.h>
#include <plonix/infomessages.h>
#include <plonix/job.h>
#include <plonix/messenger.h>
#include <plonix/rendernames.h>
#include <plonix/secrets.h>
#include <zelk/log.h>

namespace plonix {
namespace {

/// Keeps the object, which the menu of the job's commands holds too. Only an answer to a request has
/// the distributor's progress; any other report must not reset it.
void TakeOver(std::shared_ptr<Job>& held, const JobMsg& message)
{
    if (held && held->Type() == message.m_Job->Type())
        held->Copy(*message.m_Job, /*withDistributor=*/message.m_WithStatus);
    else
        held = message.m_Job;
}

}

WatchedJob::Source WatchedJob::SourceOf(const Job* job)
{
    constexpr const char* k_Names[] = {p_ImageFormat,   p_CustomRange, p_Range,     p_SequenceBy,
                                       p_RenumberStart, p_RenumberBy,  p_PacketSize};
    static_assert(std::size(k_Names) == std::tuple_size_v<Source>);

    Source source;
    if (job)
        std::ranges::transform(k_Names, source.begin(),
                               [&](const char* name) { return job->GetParameterString(name); });
    return source;
}

WatchedJob::Change WatchedJob::ChangeSince(const Source& before) const
{
    const Source now = SourceOf(m_Job.get());
    return {.formats = now.front() != before.front(),
            .frames = !std::equal(now.begin() + 1, now.end(), before.begin() + 1)};
}

WatchedJob::Change WatchedJob::Update(const JobMsg& message)
{
    const UID id = message.m_Job->ID();
    if (const auto repeated = m_Repeated.find(id); repeated != m_Repeated.end()) {
        TakeOver(repeated->second.job, message);
        repeated->second.reported = true;
        repeated->second.mayBeLost = false;
        if (message.m_Job->IsFinished())
            m_Repeated.erase(repeated);
    }
    if (id != m_ID)
        return {};

    LogStatus("Received Job: " + message.m_Job->Name());
    const Source before = SourceOf(m_Job.get());
    TakeOver(m_Job, message);
    m_Deleted = false;
    return ChangeSince(before);
}

WatchedJob::Change WatchedJob::Update(const JobParameterMsg& message)
{
    if (message.m_JobID != m_ID)
        return {};

    LogStatus("Received Job parameter '" + message.m_Name
              + "' = " + (IsSecretInAnyProduct(message.m_Name) ? k_SecretMask : message.m_Value));
    if (!m_Job) {
        LogWarning("NO JOB: Job parameter not updated");
        return {};
    }
    const Source before = SourceOf(m_Job.get());
    if (!m_Job->SetParameter(message.m_Name, message.m_Value))
        LogWarning("UPDATE FAILED: Job parameter update ignored");
    return ChangeSince(before);
}

bool WatchedJob::Delete(const UID& id)
{
    if (const auto repeated = m_Repeated.find(id); repeated != m_Repeated.end()) {
        if (std::exchange(repeated->second.mayBeLost, false))
            Messenger::Send(JobMsg::Create(repeated->second.job));
        else
            m_Repeated.erase(repeated);
    }
    if (id != m_ID)
        return false;

    m_Job.reset();
    m_Deleted = true;
    return true;
}

void WatchedJob::Disconnect()
{
    m_Job.reset();
    for (auto& [id, repeated] : m_Repeated)
        repeated.mayBeLost = !repeated.reported;
}

std::shared_ptr<const Job> WatchedJob::Repeat(const FrameSet& frames)
{
    LogInfo(" + Requeue range: " + frames.as_string());
    const std::shared_ptr<Job> job = CreateRepeatedJob(*m_Job, frames);
    if (job) {
        m_Repeated[job->ID()] = {.job = job, .frames = frames.size()};
        Messenger::Send(JobMsg::Create(job));
    }
    return job;
}

size_t WatchedJob::CountRepeated() const
{
    size_t count = 0;
    for (const auto& [id, repeated] : m_Repeated)
        count += repeated.frames;
    return count;
}

void WatchedJob::RequestProgress() const
{
    const auto request = GetJobInfoMsg::Create();
    if (m_Job)
        request->AddID(m_ID);
    for (const auto& [id, repeated] : m_Repeated)
        request->AddID(id);
    if (!request->m_IDs.empty())
        Messenger::Send(request);
}

UnfinishedFrames WatchedJob::Unfinished() const
{
    UnfinishedFrames frames;
    if (m_Job)
        frames.Add(*m_Job);
    for (const auto& [id, repeated] : m_Repeated)
        frames.Add(*repeated.job);
    return frames;
}

}
