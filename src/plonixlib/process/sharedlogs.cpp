#include "process/sharedlogs.h"

#include <span>

#include <plonix/stringhelpers.h>
#include <zelk/calltrace.h>
#include <zelk/log.h>

namespace plonix {

namespace {

constexpr const char* k_JobLogsSection = "Jobs";
constexpr std::chrono::seconds k_JobLogsSaveDelay(1);
constexpr size_t k_MaxLoggedShares = 10;

String JoinShares(std::span<const UID> shares)
{
    String text;
    for (const UID& share : shares)
        AppendSeparated(text, ",", share.ToString());
    return text;
}

String DescribeShares(const UID& job, std::span<const UID> shares)
{
    const auto latest = shares.last(std::min(shares.size(), k_MaxLoggedShares));
    return "Job Logs: {" + job.ToString() + "} = [" + JoinShares(latest) + ']';
}

vector<UID> ParseShares(const String& text)
{
    vector<UID> shares;
    for (const String& item : SplitAndTrim(text, ",")) {
        if (UID share; share.FromString(item))
            shares.push_back(share);
    }
    return shares;
}

}

SharedLogs::SharedLogs() : m_Saver("JobLogSaver", [this](const UID&) { Save(); })
{
    m_File.StopAutoWriting();
    m_File.SetName("JobLogs.ini");
    Restore();
}

void SharedLogs::Restore()
{
    _CallEntry here;

    if (!m_File.SetSection(k_JobLogsSection))
        return;
    for (String key, value; m_File.GetNextValue(key, value);) {
        UID job;
        if (!job.FromString(key)) {
            LogWarning("Skipping a key in JobLogs.ini that is not a job ID: " + key);
            continue;
        }
        vector<UID> shares = ParseShares(value);
        LogInfo("Restore " + DescribeShares(job, shares));
        m_Shares.Lock()->insert_or_assign(job, std::move(shares));
    }
}

void SharedLogs::Add(const UID& job, const UID& share)
{
    LogInfo(m_Shares.With([&](auto& jobs) {
        vector<UID>& shares = jobs[job];
        shares.push_back(share);
        return DescribeShares(job, shares);
    }));
    ScheduleSave();
}

vector<UID> SharedLogs::Remove(const UID& job)
{
    auto removed = m_Shares.Lock()->extract(job);
    if (!removed)
        return {};
    LogInfo("Remove Job Logs: {" + job.ToString() + '}');
    ScheduleSave();
    return std::move(removed.mapped());
}

void SharedLogs::ScheduleSave()
{
    m_Saver.MarkDirty(UID::Null, k_JobLogsSaveDelay); // all jobs are in one file
}

void SharedLogs::Save()
{
    _CallEntry here;

    m_File.ClearSection(k_JobLogsSection);
    for (const auto& [job, shares] : m_Shares.Copy())
        m_File.SetValue(k_JobLogsSection, job.ToString(), JoinShares(shares));
    if (!m_File.WriteOut())
        Exception::Throw("SharedLogs", "Save", Err::WriteFailed, "Could not write JobLogs.ini");
}

}
