#include "cleanupthread.h"

#include <plonix/setupoptions.h>
#include <zelk/application.h>
#include <zelk/calltrace.h>
#include <zelk/file.h>
#include <zelk/filefinder.h>
#include <zelk/format.h>
#include <zelk/log.h>

namespace plonix {
namespace {

void DeleteOldLog(const Path& file)
{
    LogInfo(" Deleting: " + file);
    if (!File::Delete(file))
        LogWarning("Unable to delete old output: " + file);
}

void RemoveFolderIfEmpty(const Path& folder)
{
    try {
        if (File::RemoveEmptyDirectory(folder))
            LogInfo(" Deleting empty folder: " + folder);
    } catch (const FileException&) {
        LogWarning("Unable to delete empty folder: " + folder);
    }
}

}

CleanupThread::CleanupThread(std::optional<unsigned int> fixedDays)
    : Thread("CleanupThread"),
      m_FollowsMaster(!fixedDays)
{
    ApplyDays(fixedDays.value_or(o_OutputFileCleanupDefault));
}

CleanupThread::~CleanupThread()
{
    m_Stop.Signal();
    WaitFor();
}

void CleanupThread::SetDays(unsigned int days)
{
    if (m_FollowsMaster)
        return ApplyDays(days);
    LogInfo(SFormat("Ignored request to clean up output older than %u days: Override = %u days",
                    days, m_Days.load()));
}

void CleanupThread::ApplyDays(unsigned int days)
{
    m_Days = days;
    LogStatus(
        SFormat("Captured output cleanup thread will clean up output older than %u days", days));
}

bool CleanupThread::Execute()
{
    if (m_Stop.Wait(std::chrono::hours(1)))
        return false;
    CleanUp(Application::GetLogDir(), Time::CurrentTime());
    return true;
}

void CleanupThread::CleanUp(const Path& logDirectory, const Time& now) const
{
    _CallEntry here;

    const std::chrono::days age(m_Days.load());
    if (age.count() == 0)
        return;

    LogInfo("Starting captured output cleanup...");
    CleanupFolder(logDirectory / "WorkLogs", now - age);
}

void CleanupThread::CleanupFolder(const Path& folder, const Time& cutoff) const
{
    _CallEntry here;

    LogDebug("Looking for old output in folder: " + folder);
    FileFinder finder;
    for (bool more = finder.Find(folder / "*"); more && !IsStopping(); more = finder.Next()) {
        const Path entry = finder.Name();
        if (File::IsSymbolicLink(entry))
            continue;

        if (finder.IsDirectory()) {
            CleanupFolder(entry, cutoff);
            RemoveFolderIfEmpty(entry);
        } else if ((entry.Extension() %= "log") && finder.Modified() <= cutoff) {
            DeleteOldLog(entry);
        }
    }
}

}
