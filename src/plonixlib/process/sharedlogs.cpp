#include "process/sharedlogs.h"

#include <span>

#include <plonix/stringhelpers.h>
#include <zelk/calltrace.h>
#include <zelk/log.h>

namespace plonix {

namespace {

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

SharedLogs::SharedLogs(const std::function<bool(const UID& share)>& exists)
    : m_File("JobLogSaver", "Jobs", [this](IniFile& file) { Write(file); })
{
    _CallEntry here;

    for (const auto& [key, value] : m_File.Load("JobLogs.ini")) {
        UID job;
        if (!job.FromString(key)) {
            LogWarning("Skipping a key in JobLogs.ini that is not a job ID: " + key);
            continue;
        }
        vector<UID> shares = ParseShares(value);
        std::erase_if(shares, std::not_fn(exists));
        if (shares.empty())
            continue;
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
    m_File.ScheduleSave();
}

vector<UID> SharedLogs::Remove(const UID& job)
{
    auto removed = m_Shares.Lock()->extract(job);
    if (!removed)
        return {};
    LogInfo("Remove Job Logs: {" + job.ToString() + '}');
    m_File.ScheduleSave();
    return std::move(removed.mapped());
}

void SharedLogs::Write(IniFile& file) const
{
    for (const auto& [job, shares] : m_Shares.Copy())
        file.SetValue(job.ToString(), JoinShares(shares));
}

}
