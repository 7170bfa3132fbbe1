#include "store/jobs.h"

#include <plonix/jobfactory.h>
#include <plonix/product.h>
#include <zelk/calltrace.h>
#include <zelk/log.h>

#include "base/mastermessages.h"
#include "base/masters.h"
#include "store/jobfiles.h"
#include "store/timeparameters.h"

namespace plonix {
namespace {

void PrepareNewJob(Job& job)
{
    TryParsingTimeParameters(job);
    job.SetEventHandlers(job.IsFinished() ? Job::k_NoEvents : Job::k_AllEvents);
}

}

Jobs::Jobs(const Database& database, Host& host, Masters& masters, Watchers& watchers)
    : m_Database(database),
      m_Host(host),
      m_Masters(masters),
      m_Watchers(watchers),
      m_Stash(database, k_JobExtension),
      m_Histories(*this, database, host, masters, watchers),
      m_Saver("JobSaver", [this](const UID& id) { Write(id); })
{
}

Jobs::~Jobs()
{
    // The two threads call each other, so neither may have work left when the first one stops.
    Jobs::Flush();
}

std::shared_ptr<const Job> Jobs::FindPublished(const UID& id) const
{
    const auto entry = m_Index.Find(id);
    return entry ? entry->Published() : nullptr;
}

std::shared_ptr<Job> Jobs::Find(const UID& id) const
{
    const auto job = FindPublished(id);
    return job ? SDuplicateJob(*job, /*copyDistributor=*/true) : nullptr;
}

String Jobs::FindJobName(const UID& id) const
{
    const auto job = FindPublished(id);
    return job ? job->Name() : "{" + id.ToString() + "}";
}

vector<UID> Jobs::GetAllJobs() const
{
    vector<UID> ids;
    for (const auto& entry : m_Index.GetAll())
        ids.push_back(entry->ID());
    return ids;
}

UID Jobs::GetWorkParentID(const UID& unit) const
{
    return m_Index.GetParent(unit);
}

bool Jobs::WasDeletedRecently(const UID& id) const
{
    return m_RecentlyDeleted.Deleted(id);
}

vector<std::shared_ptr<const JobEntry>> Jobs::GetJobsForPool(const UID& pool, int queue) const
{
    return m_Index.GetListed(pool, queue);
}

uint64 Jobs::ChangeCount() const
{
    return m_ChangeCount;
}

LockedJob Jobs::FindAndLock(const UID& id)
{
    const auto entry = m_Index.Find(id);
    if (!entry)
        return {};

    LockedJob job(*this, entry);
    if (entry->m_Erased)
        job.Unlock();
    return job;
}

LockedJob Jobs::InsertNew(const std::shared_ptr<Job>& job)
{
    _CallEntry here;

    const UID id = job->ID();
    AwaitDeletion(id);

    LockedJob added;
    m_Saver.RunExclusive(id, [&] {
        if (!IsHeld(id))
            added = WriteAndAdd(job);
    });
    return added;
}

LockedJob Jobs::WriteAndAdd(const std::shared_ptr<Job>& job)
{
    const Path file = m_Database.FileOf(job->ID(), k_JobExtension);
    try {
        PrepareNewJob(*job);
        if (m_Database.IsUsed())
            WriteJobFile(file, *job);
        return Add(job, HistoryMap::Start::Empty);
    } catch (const Exception& e) {
        LogError("Unable to save new Job '" + job->Name() + "' to " + file + ": " + e.Message());
        job->SetEventHandlers(Job::k_NoEvents);
        return {};
    }
}

void Jobs::InsertFromPrimary(const std::shared_ptr<Job>& job)
{
    _CallEntry here;

    const UID id = job->ID();
    AwaitDeletion(id);
    if (LockedJob held = FindAndLock(id)) {
        held.Replace(*job, /*withDistributor=*/true);
        return;
    }

    PrepareNewJob(*job);
    LockedJob added;
    m_Saver.RunExclusive(id, [&] { added = Add(job, HistoryMap::Start::Empty); });
    added.Save(LockedJob::Relay::No);
}

LockedJob Jobs::Add(const std::shared_ptr<Job>& job, HistoryMap::Start history)
{
    const auto entry = std::make_shared<JobEntry>(job);
    m_RecentlyDeleted.Forget(entry->ID());
    m_Histories.Add(entry->ID(), history);

    LockedJob locked(*this, entry);
    m_Index.Insert(entry);
    locked.UpdateIndex();
    return locked;
}

void Jobs::RelayWithHistory(const UID& id)
{
    if (!m_Masters.HasMirrors())
        return;

    if (const LockedJob job = FindAndLock(id)) {
        m_Masters.Update(MasterJobMsg::Create(job.Shared()));
        m_Histories.RelayToMirrors(id);
    }
}

void Jobs::Write(const UID& id) const
{
    const auto entry = m_Index.Find(id);
    if (!entry || entry->m_Erased)
        return;

    if (WouldLog(LogLevel::Debug))
        LogDebug("Saving Job files for: " + id.ToString());
    WriteJobFile(m_Database.FileOf(id, k_JobExtension), *entry->Published());
}

void Jobs::Cull(TimePoint now)
{
    m_RecentlyDeleted.Cull(now);
}

bool Jobs::Flush()
{
    _CallEntry here;

    // Loading a history can change its job, and deleting a job removes its history's file.
    m_Histories.Flush();
    const bool saved = m_Saver.Flush();
    return m_Histories.Flush() && saved;
}

void Jobs::Clear()
{
    _CallEntry here;

    LogDebug("Clearing Jobs data");
    const set<UID> unsaved = m_Saver.Discard();
    for (const auto& entry : m_Index.Clear()) {
        const UID& id = entry->ID();
        auto history = m_Histories.GetUnwritten(id);
        if (history || unsaved.contains(id))
            m_Unwritten[id] = {PackJob(*entry->Published()), std::move(history)};
        else
            m_Unwritten.erase(id);

        LockedJob job(*this, entry);
        entry->m_Erased = true;
        job.UpdateIndex();
        job->SetEventHandlers(Job::k_NoEvents);
    }
    m_Histories.Clear();
    m_RecentlyDeleted.Clear();
}

void Jobs::RecoverStash()
{
    m_Stash.Recover();
    m_Histories.RecoverStash();
}

void Jobs::BeginFullUpdate()
{
    _CallEntry here;

    LogStatus("Erasing all Job data from the database disk cache");
    m_Histories.Flush();
    Clear();
    RecoverStash();
    m_Stash.StashOldData();
    m_Histories.BeginFullUpdate();
}

void Jobs::EndFullUpdate()
{
    Flush();
    m_Unwritten.clear();
    m_Stash.CleanOldData([this](const UID& id) { return IsHeld(id); });
    m_Histories.EndFullUpdate();
}

void Jobs::AbandonFullUpdate()
{
    Flush();
    m_Stash.Restore([this](const UID& id) { return IsHeld(id); });
    m_Histories.AbandonFullUpdate();
}

void Jobs::ReportStatistics(FILE* out) const
{
    vector<std::tuple<bool, int, UID, String>> rows;
    for (const auto& entry : m_Index.GetAll()) {
        const auto job = entry->Published();
        const auto product = JobFactory::GetProduct(job->Type());
        rows.emplace_back(job->IsFinished() || job->IsPaused(),
                          product ? product->Queue() : Product::GeneralPurpose, job->Pool(),
                          job->Name());
    }
    std::ranges::sort(rows);

    _DoFTrace(out, "Master Jobs database\n\t%zu Jobs\t%zu Work <---> Parent nodes\n", rows.size(),
              m_Index.UnitCount());
    for (const auto& [inactive, queue, pool, name] : rows) {
        _DoFTrace(out, ": %s %s %d %s", name.c_str(), inactive ? "Finished" : "Pending", queue,
                  pool.ToString().c_str());
    }
    _DoFTrace(out, "\n");
    m_Histories.ReportStatistics(out);
}

}
