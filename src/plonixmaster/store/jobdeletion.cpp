#include <plonix/archivemessages.h>
#include <plonix/distributionoptions.h>
#include <plonix/jobevents.h>
#include <zelk/calltrace.h>
#include <zelk/file.h>
#include <zelk/log.h>

#include "base/watchers.h"
#include "store/jobfiles.h"
#include "store/jobs.h"

// The members of Jobs that archive and delete a job.
namespace plonix {
namespace {

size_t CountParentComponents(const Path& path)
{
    vector<Path> components;
    path.Dequote().Nodes(components);
    return std::ranges::count(components, Path(".."));
}

/// Expands the option "ArchiveFolder" for a job, and creates that directory.
Path ArchiveDirectoryFor(const Job& job, const String& folder, const Path& fallback)
{
    const Path expanded = job.FormatStringWithParameters(folder);
    if (expanded.Empty())
        return fallback;

    if (CountParentComponents(expanded) > CountParentComponents(folder)) {
        LogWarning("The values of Job '" + job.Name() + "' lead out of the archive folder ("
                   + expanded + "). Archiving it in: " + fallback);
        return fallback;
    }
    expanded.MakeDir();
    return expanded;
}

void AnnounceArchive(const Watchers& watchers, const Job& job, uint64 size)
{
    const auto message = ZjobsMsg::Create();
    JobArchivedEvt event;
    event.jobID = message->m_ID = job.ID();
    event.name = message->m_Name = job.Name();
    event.archiveTime = message->m_Date = Time::CurrentTime();
    event.size = message->m_Size = size;

    event.Trigger();
    watchers.Notify({JobArchivedEvt::TYPE()}, message);
}

}

void Jobs::QueueDeletion(const std::shared_ptr<JobEntry>& entry)
{
    m_RecentlyDeleted.Push(entry->ID(), SteadyClock::now());
    m_Index.EraseUnitsOf(entry->ID());

    m_Saver.Post(entry->ID(), [this, entry, options = Distribution()] {
        const auto job = entry->Published();
        if (options->archiveOnDelete && !Archive(*job, options->archiveFolder))
            Keep(entry);
        else
            Delete(entry);
    });
}

void Jobs::AwaitDeletion(const UID& id)
{
    if (const auto entry = m_Index.Find(id); entry && entry->m_Erased)
        m_Saver.Flush();
}

bool Jobs::Archive(const Job& job, const String& folder)
{
    _CallEntry here;

    try {
        const Path archive = ArchiveDirectoryFor(job, folder, m_Database.Directory())
            / (job.ID().ToString() + k_ArchiveExtension);
        const uint64 size = WriteJobArchive(archive, job, m_Histories.ReadFile(job.ID()));
        LogInfo("Job '" + job.Name() + "' archived to: " + archive);
        AnnounceArchive(m_Watchers, job, size);
        return true;
    } catch (const std::exception& e) {
        LogError("Job '" + job.Name()
                 + "' was not deleted, because it could not be archived: " + e.what());
        return false;
    }
}

void Jobs::Delete(const std::shared_ptr<JobEntry>& entry)
{
    _CallEntry here;

    const UID& id = entry->ID();
    LockedJob(*this, entry)->SetEventHandlers(Job::k_NoEvents);
    m_Index.Erase(id);
    m_ChangeCount++;

    if (m_Database.IsUsed()) {
        LogDebug("Deleting Job files for: " + id.ToString());
        File::Delete(m_Database.FileOf(id, k_JobExtension));
    }
    m_Histories.Erase(id);

    if (m_Listeners.deleted)
        m_Listeners.deleted(*entry->Published());
}

void Jobs::Keep(const std::shared_ptr<JobEntry>& entry)
{
    if (m_Index.Find(entry->ID()) != entry)
        return;

    LockedJob job(*this, entry);
    entry->m_Erased = false;
    m_RecentlyDeleted.Forget(entry->ID());
    job.State().deleteWhenFinished = false;
    job->Clear(p_JobIsDeleted);
    job.Save(LockedJob::Relay::No);
    job.Unlock();

    RelayWithHistory(entry->ID());
    if (m_Listeners.kept)
        m_Listeners.kept(*entry->Published());
}

}
