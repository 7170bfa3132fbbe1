#include "watchedjob.h"

#include <plonix/distributornames.h>
#include <plonix/framenumbering.h>
#include <plonix/infomessages.h>
#include <plonix/job.h>
#include <plonix/messenger.h>
#include <plonix/processnames.h>
#include <plonix/query.h>
#include <plonix/rendernames.h>
#include <plonix/secrets.h>
#include <zelk/log.h>

#include "imageformats.h"

namespace plonix {
namespace {

/// Returns the job's image formats without the width of their numbers, which a job that has only
/// rendered frame 1000 does not know.
set<String> UnpaddedFormats(const Job& job)
{
    set<String> formats;
    const String value = job.GetParameterString(p_ImageFormat);
    for (const ImageFormat& format : SplitImageFormats(value, job))
        formats.insert(Unpadded(format.local));
    return formats;
}

bool ShareFiles(const Job& job, const Job& other, Purpose purpose)
{
    const set<String> formats = UnpaddedFormats(other);
    if (formats.empty()) {
        return purpose == Purpose::Delete && other.Type() == job.Type()
            && GetLocalScene(other).MakeAbsolute() == GetLocalScene(job).MakeAbsolute();
    }
    const set<String> own = UnpaddedFormats(job);
    return std::ranges::any_of(formats, [&](const String& format) { return own.contains(format); });
}

/// Returns true if another job has replaced some files of this format, and will replace the others too.
bool IsReplacingFiles(const Job& other, const String& unpaddedFormat, Purpose purpose)
{
    const set<String> formats = UnpaddedFormats(other);
    // Jobs of "imgcvt" have no scene, and few of them write the same files.
    const bool writesFormat =
        formats.empty() ? !other.Get(p_Scene).Empty() : formats.contains(unpaddedFormat);
    return writesFormat && other.PercentDone() > 0
        && (purpose == Purpose::Delete || !other.IsPaused());
}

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

WatchedJob::Source WatchedJob::SourceOf(const Job& job)
{
    constexpr const char* k_Names[] = {p_ImageFormat, p_StartDirectory, p_ImageDir, p_CustomRange,
                                       p_Range,       p_SequenceBy,     p_NthFrame, p_RenumberStart,
                                       p_RenumberBy,  p_PacketSize};
    static_assert(std::size(k_Names) + 1 == std::tuple_size_v<Source>);

    Source source;
    std::ranges::transform(k_Names, source.begin(),
                           [&](const char* name) { return job.GetParameterString(name); });
    source.back().AppendSigned(FrameNumbering::Of(job).firstFrame);
    return source;
}

WatchedJob::Change WatchedJob::TakeChange()
{
    const Source before = std::exchange(m_Source, SourceOf(*m_Job));
    const auto formatsEnd = m_Source.begin() + k_FormatValues;
    return {.formats = !std::equal(m_Source.begin(), formatsEnd, before.begin()),
            .frames = !std::equal(formatsEnd, m_Source.end(), before.begin() + k_FormatValues)};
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
        return {};
    }
    if (id != m_ID) {
        if (m_Job && ShareFiles(*m_Job, *message.m_Job, m_Purpose)
            && m_Others.insert_or_assign(id, message.m_Job).second)
            Request({id});
        return {};
    }

    LogStatus("Received Job: " + message.m_Job->Name());
    TakeOver(m_Job, message);
    m_Deleted = false;
    return TakeChange();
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
    if (!m_Job->SetParameter(message.m_Name, message.m_Value))
        LogWarning("UPDATE FAILED: Job parameter update ignored");
    return TakeChange();
}

void WatchedJob::Update(const StartedWorkMsg& message)
{
    m_InProgress.AddUnit(*message.m_Job);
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
    m_Source = {};
    m_Deleted = true;
    return true;
}

void WatchedJob::Disconnect()
{
    m_Job.reset();
    m_AwaitedAnswers = 1;
    for (auto& [id, repeated] : m_Repeated)
        repeated.mayBeLost = !repeated.reported;
}

std::shared_ptr<const Job> WatchedJob::Repeat(const FrameSet& frames)
{
    LogInfo(" + Requeue range: " + frames.as_string());
    const std::shared_ptr<Job> job = CreateRepeatedJob(*m_Job, frames);
    if (job) {
        m_Repeated[job->ID()] = {.job = job};
        Messenger::Send(JobMsg::Create(job));
    }
    return job;
}

void WatchedJob::Request(vector<UID> jobs)
{
    const auto request = GetJobInfoMsg::Create();
    request->m_IDs = std::move(jobs);
    request->m_Work = true;
    Messenger::Send(request);
    ++m_AwaitedAnswers;
}

void WatchedJob::RequestProgress(Purpose purpose, const Path& format)
{
    m_Purpose = purpose;
    m_Format = Unpadded(format);
    m_Others.clear();
    m_InProgress = {};
    vector<UID> held;
    for (const auto& [id, repeated] : m_Repeated)
        held.push_back(id);
    if (m_Job) {
        held.push_back(m_ID);
        Messenger::Send(QueryJobsMsg::Create(QueryForSharedFiles(*m_Job, purpose)));
        ++m_AwaitedAnswers;
    }
    if (!held.empty())
        Request(std::move(held));
}

bool WatchedJob::EndAnswer()
{
    m_AwaitedAnswers = std::max(0, m_AwaitedAnswers - 1);
    return m_AwaitedAnswers == 0;
}

UnfinishedFiles WatchedJob::Unfinished(Purpose purpose) const
{
    UnfinishedFiles files = m_InProgress;
    if (m_Job)
        files.Add(*m_Job);
    for (const auto& [id, job] : m_Others) {
        if (IsReplacingFiles(*job, m_Format, purpose))
            files.Add(*job);
    }
    for (const auto& [id, repeated] : m_Repeated) {
        const Job& job = *repeated.job;
        if (purpose == Purpose::Delete ? job.PercentDone() > 0 : !job.IsPaused())
            files.Add(job);
    }
    return files;
}

Query QueryForSharedFiles(const Job& job, Purpose purpose)
{
    using enum SearchElement::Operation;
    using enum Query::Combination;

    const auto contains = [](const char* name, const String& text) {
        return SearchElement{name, /*negate=*/false, Contains, text};
    };
    // The master may know the directories by the names of another platform.
    Query shared{Any, {}, {}};
    for (const Path format : UnpaddedFormats(job)) {
        const String name = format.Leaf();
        shared.queries.push_back({All,
                                  {contains(p_ImageFormat, name.LeftFirst("%")),
                                   contains(p_ImageFormat, name.RightLast("%d"))},
                                  {}});
    }
    if (purpose == Purpose::Delete) {
        const String scene = GetLocalScene(job).Leaf();
        shared.queries.push_back({All,
                                  {{"Type", false, Equals, job.Type().ToString()},
                                   {p_ImageFormat, false, Equals, ""},
                                   contains(p_Scene, scene.LeftFirst("$("))},
                                  {}});
    }

    Query unfinished{None, {}, {}};
    for (int status = JobStatus::Complete; status <= JobStatus::AdministratorCancel; ++status) {
        if (job.IsFinished(status)) {
            unfinished.elements.push_back({p_Status, false, Equals, String().AppendSigned(status)});
        }
    }
    return {All, {}, {shared, unfinished}};
}

}
