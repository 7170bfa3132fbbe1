#include <plonix/mergenames.h>
#include <zelk/calltrace.h>
#include <zelk/file.h>
#include <zelk/log.h>

#include "store/jobfiles.h"
#include "store/jobs.h"

// The members of Jobs that read job files and archives.
namespace plonix {
namespace {

/// Earlier versions did not store that a job has begun.
void RecallBegin(Job& job)
{
    if (!job.Has(p_JobHasBegun) && !job.IsFinished() && job.GetDistributor().HasBegun(job))
        job.Set(p_JobHasBegun, "1");
}

/// Returns true if the job had to be changed.
bool RepairLoadedJob(Job& job)
{
    if (job.IsFinished() || job.Status() == RepeatMerge::k_Merging || job.WorkAvailable())
        return false;

    // Some jobs record only in their status that their unit is running, and it may be gone by now.
    job.SetStatus(JobStatus::Pending);
    if (!job.WorkAvailable()) {
        LogWarning("Unfinished Job " + job.Name() + " has no work. Marking it as finished.");
        job.SetFinished();
    }
    return true;
}

}

void Jobs::Load()
{
    RecoverStash();
    RestoreUnwritten();
    LoadFiles();
}

/// Their files are missing or older, and are skipped because the jobs are held.
void Jobs::RestoreUnwritten()
{
    for (auto& [id, unwritten] : std::exchange(m_Unwritten, {})) {
        const Path file = m_Database.FileOf(id, k_JobExtension);
        LogWarning("Restoring a Job from memory, because it could not be written to: " + file);
        m_Saver.RunExclusive(id,
                             [&] { Load(file, [&] { return UnpackJob(unwritten.job, file); }); });
        m_Saver.MarkDirty(id);
        if (unwritten.history)
            m_Histories.Set(id, std::move(*unwritten.history));
    }
}

vector<UID> Jobs::Rescan()
{
    // An edited product may belong to another queue now.
    for (const UID& id : GetAllJobs()) {
        if (LockedJob job = FindAndLock(id))
            job.UpdateIndex();
    }
    return LoadFiles();
}

vector<UID> Jobs::LoadFiles()
{
    _CallEntry here;

    if (!m_Database.IsUsed()) {
        LogStatus("Not loading jobs in multiple mode");
        return {};
    }

    LogStatus("Searching for jobs to load in " + m_Database.Directory());
    Guarded<vector<UID>> loaded;
    m_Database.LoadInParallel(String("*") + k_JobExtension, [&](const Path& file) {
        if (!m_Host.IsRunning())
            return;

        const UID id = IDOfFile(file);
        m_Saver.RunExclusive(id, [&] {
            if (IsHeld(id) || WasDeletedRecently(id))
                LogDebug("Skipping existing job: " + file);
            else if (Load(file, [&] { return ReadJobFile(file); }))
                loaded.Lock()->push_back(id);
        });
    });
    return loaded.Exchange({});
}

bool Jobs::Load(const Path& file, const std::function<std::shared_ptr<Job>()>& read)
{
    try {
        AddLoaded(read(), file);
        return true;
    } catch (const std::exception&) {
        LogWarning("... Ignored file because of exception: " + file);
        return false;
    }
}

void Jobs::AddLoaded(const std::shared_ptr<Job>& job, const Path& file)
{
    const UID id = job->ID();
    const bool repaired = RepairLoadedJob(*job);
    RecallBegin(*job);
    const bool finished = job->IsFinished();
    job->SetEventHandlers(repaired && finished ? Job::k_NoEvents : Job::k_AllEvents);
    if (WouldLog(LogLevel::Info))
        LogInfo("   Loaded Job '" + job->Name() + "' (" + job->TypeString() + ") from " + file);

    // Engines may still have images of the passes that were stopped.
    if (LockedJob added = Add(job, HistoryMap::Start::InFile);
        added->Status() == RepeatMerge::k_Merging)
        added.AwaitEngines();
    if (repaired)
        m_Saver.MarkDirty(id);
    if (!finished) {
        if (WouldLog(LogLevel::Debug))
            LogDebug("Unfinished Job " + job->Name() + " will load history");
        m_Histories.Preload(id);
    }
    RelayWithHistory(id);
}

UID Jobs::LoadFromArchive(const Path& archive)
{
    _CallEntry here;

    ArchivedJob archived;
    try {
        archived = ReadJobArchive(archive);
    } catch (const std::exception&) {
        LogWarning("Exception trying to read archive to restore it: " + archive);
        return UID::Null;
    }

    const UID id = archived.job->ID();
    AwaitDeletion(id);
    bool revived = false;
    m_Saver.RunExclusive(id, [&] { revived = Revive(archived, archive); });
    return revived ? id : UID::Null;
}

bool Jobs::Revive(const ArchivedJob& archived, const Path& archive)
{
    const UID id = archived.job->ID();
    if (IsHeld(id)) {
        LogWarning("Not reviving a job that is already in the farm: " + archive);
        return false;
    }

    const Path file = m_Database.FileOf(id, k_JobExtension);
    try {
        LogStatus("Restoring: " + file);
        archived.job->Clear(p_JobIsDeleted); // it was, when it was archived
        if (m_Database.IsUsed()) {
            m_Histories.RestoreFile(id, archived.history);
            WriteJobFile(file, *archived.job);
        }
        AddLoaded(archived.job, archive);
    } catch (const Exception&) {
        LogWarning("Failed to restore: " + file);
        return false;
    }

    File::Delete(archive);
    return true;
}

}
