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
#include "store/bytes.h"
#include "store/jobfiles.h"
#include "wx/zip.h"

namespace plonix {
namespace {

/// Listings share this key in the task pool, so that they never occupy more than one thread.
constexpr UID k_ZjobListingKey("5b0c6f0e-7d53-4c1e-9a47-2f8e31b6d9a4");
constexpr int k_ZjobsPerBatch = 100;

/// Sends a client the list of archives, one batch in each task.
class ZjobGetter {
public:
    static void Start(Host& host, const Client& client, const Path& directory)
    {
        host.SendTo(client, ZjobsStartMsg::Create());
        ZjobGetter(host, client, directory).Enqueue();
    }

    void operator()()
    {
        _CallEntry here;

        for (int sent = 0; m_Found; sent++, m_Found = m_Finder->Next()) {
            if (sent == k_ZjobsPerBatch) {
                LogDebug("... ZjobGetter has more zjobs to get");
                Enqueue();
                return;
            }
            m_Host.SendTo(m_Client, DescribeCurrent());
        }

        LogDebug("... Sending end of list of zjobs");
        m_Host.SendTo(m_Client, ZjobsEndMsg::Create());
    }

private:
    ZjobGetter(Host& host, Client client, const Path& directory)
        : m_Host(host),
          m_Client(std::move(client)),
          m_Found(m_Finder->Find(directory / (String("*") + k_ArchiveExtension)))
    {
    }

    void Enqueue() const { ThreadPool::Enqueue(*this, "ZjobGetter", k_ZjobListingKey); }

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

    Host& m_Host;
    Client m_Client;
    std::shared_ptr<FileFinder> m_Finder = std::make_shared<FileFinder>();
    bool m_Found;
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
    const Path archive = ArchiveDirectory(farm) / (job.ToString() + k_ArchiveExtension);
    if (File::Exists(archive))
        return archive;

    LogWarning("No such archvied job: " + archive);
    return std::nullopt;
}

void OnGetZjobsMsg(Farm& farm, const std::shared_ptr<GetZjobsMsg>&, const Client& client)
{
    const Path directory = ArchiveDirectory(farm);
    LogInfo(ArchiveRequester(client) + " asked for all archived jobs. Looking in: " + directory);
    ZjobGetter::Start(farm.host, client, directory);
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
