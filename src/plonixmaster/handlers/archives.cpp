#include <plonix/archivemessages.h>
#include <plonix/clientmessages.h>
#include <plonix/dispatchmessages.h>
#include <plonix/distributionoptions.h>
#include <plonix/failures.h>
#include <zelk/calltrace.h>
#include <zelk/file.h>
#include <zelk/filefinder.h>
#include <zelk/log.h>
#include <zelk/threadpool.h>

#include "farm/farm.h"
#include "handlers/handlers.h"
#include "lifecycle/eventsenders.h"
#include "store/archivedirectories.h"
#include "store/bytes.h"
#include "store/jobfiles.h"
#include "wx/zip.h"

namespace plonix {
namespace {

/// Listings share this key in the task pool, so that they never occupy more than one thread.
constexpr UID k_ZjobListingKey("5b0c6f0e-7d53-4c1e-9a47-2f8e31b6d9a4");
constexpr int k_ZjobsPerBatch = 100;

set<Path> ArchiveDirectories(const Farm& farm)
{
    return FindArchiveDirectories(Distribution()->archiveFolder, farm.database.Directory());
}

/// Sends a client the list of archives, one batch in each task.
class ZjobGetter {
public:
    static void Start(Farm& farm, const Client& client)
    {
        farm.host.SendTo(client, ZjobsStartMsg::Create());
        ZjobGetter(farm, client).Enqueue();
    }

    void operator()()
    {
        _CallEntry here;

        if (!m_Directories)
            m_Directories = ArchiveDirectories(m_Farm);
        for (int sent = 0; sent < k_ZjobsPerBatch; sent++) {
            if (!FindNext()) {
                LogDebug("... Sending end of list of zjobs");
                m_Farm.host.SendTo(m_Client, ZjobsEndMsg::Create());
                return;
            }
            m_Farm.host.SendTo(m_Client, DescribeCurrent());
        }
        LogDebug("... ZjobGetter has more zjobs to get");
        Enqueue();
    }

private:
    ZjobGetter(Farm& farm, Client client) : m_Farm(farm), m_Client(std::move(client)) {}

    void Enqueue() const { ThreadPool::Enqueue(*this, "ZjobGetter", k_ZjobListingKey); }

    bool FindNext()
    {
        bool found = m_Finder->Next();
        while (!found && !m_Directories->empty()) {
            const Path directory = m_Directories->extract(m_Directories->begin()).value();
            found = m_Finder->Find(directory / (String("*") + k_ArchiveExtension));
        }
        return found;
    }

    std::shared_ptr<ZjobsMsg> DescribeCurrent() const
    {
        const auto message = ZjobsMsg::Create();
        message->m_ID = IDOfFile(m_Finder->Name());
        message->m_Date = m_Finder->Modified();
        message->m_Size = m_Finder->Size();
        try {
            message->m_Name = ZipComment(ReadBytes(m_Finder->Name()));
        } catch (const Exception&) {
            // The error has been logged. The archive is listed so that it can be deleted.
        }
        LogDebug("Found zjob: " + message->m_ID.ToString() + " - " + message->m_Name);
        return message;
    }

    Farm& m_Farm;
    Client m_Client;
    std::optional<set<Path>> m_Directories; // those that have not been searched yet
    std::shared_ptr<FileFinder> m_Finder = std::make_shared<FileFinder>();
};

String ArchiveRequester(const Client& client)
{
    return client ? client->LogName() : NameOf(client);
}

Path ArchiveDirectory(const Farm& farm)
{
    const Path configured = Distribution()->archiveFolder;
    return configured.Empty() ? farm.database.Directory() : configured;
}

std::optional<Path> FindArchive(const Farm& farm, const UID& job)
{
    const String name = job.ToString() + k_ArchiveExtension;
    for (const Path& directory : ArchiveDirectories(farm)) {
        if (File::Exists(directory / name))
            return directory / name;
    }

    LogWarning("No such archvied job: " + ArchiveDirectory(farm) / name);
    return std::nullopt;
}

void OnGetZjobsMsg(Farm& farm, const std::shared_ptr<GetZjobsMsg>&, const Client& client)
{
    LogInfo(ArchiveRequester(client)
            + " asked for all archived jobs. Looking in: " + ArchiveDirectory(farm));
    ZjobGetter::Start(farm, client);
}

void OnReviveJobMsg(Farm& farm, const std::shared_ptr<ReviveJobMsg>& message, const Client& client)
{
    _CallEntry here;

    LogInfo(ArchiveRequester(client) + " asked to revive: " + message->m_ID.ToString());
    const auto archive = FindArchive(farm, message->m_ID);
    if (!archive)
        return;

    LogStatus("Unarchiving Job: " + *archive);
    if (const UID job = farm.jobs.LoadFromArchive(*archive))
        AnnounceLoadedJob(farm, job);
}

void OnDeleteZjobMsg(Farm& farm, const std::shared_ptr<DeleteZjobMsg>& message,
                     const Client& client)
{
    _CallEntry here;

    LogInfo(ArchiveRequester(client) + " asked to delete archive: " + message->m_ID.ToString());
    const auto archive = FindArchive(farm, message->m_ID);
    if (!archive)
        return;

    if (File::Delete(*archive))
        LogInfo("Deleted archived job: " + *archive);
    else
        LogWarning("Unable to delete archived job file: " + *archive);
}

void OnGetFailureArchiveMsg(Farm& farm, const std::shared_ptr<GetFailureArchiveMsg>&,
                            const Client& client)
{
    const auto answer = FailureArchiveMsg::Create();
    Failures::Archive(answer->m_Archive);
    farm.host.SendTo(client, answer);
    LogInfo(NameOf(client) + " requested failure archive update");
}

void ResetFailuresOfDeletedJob(Farm& farm, const Job& job)
{
    if (farm.IsMirror() || !Distribution()->allowJobFailureDeleteReset)
        return;

    LogDebug("  Job '" + job.Name() + "' reset Job Failure Count, since its being deleted");
    farm.handlers.Dispatch(ResetJobFailuresMsg::Create(job.ID()), /*client=*/nullptr);
}

}

void InstallArchiveHandlers(Farm& farm)
{
    farm.handlers.Add(Route::Local, OnGetZjobsMsg);
    farm.handlers.Add(Route::Primary, OnReviveJobMsg);
    farm.handlers.Add(Route::Primary, OnDeleteZjobMsg);
    farm.handlers.Add(Route::Local, OnGetFailureArchiveMsg);

    farm.jobs.SetDeletionListeners({
        .deleted = [&farm](const Job& job) { ResetFailuresOfDeletedJob(farm, job); },
        .kept = [&farm](const Job& job) { AnnounceLoadedJob(farm, job.ID()); },
    });
}

}
