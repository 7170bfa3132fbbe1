#include "store/historymap.h"

#include <future>

#include <plonix/jobevents.h>
#include <plonix/jobmessages.h>
#include <plonix/workevents.h>
#include <zelk/calltrace.h>
#include <zelk/file.h>
#include <zelk/format.h>
#include <zelk/lazy.h>
#include <zelk/log.h>

#include "base/mastermessages.h"
#include "base/masters.h"
#include "base/watchers.h"
#include "store/bytes.h"
#include "store/jobfiles.h"
#include "store/jobs.h"

namespace plonix {
namespace {

constexpr std::chrono::seconds k_HistoryPruneInterval(15);
constexpr std::chrono::minutes k_HistoryIdleTime(5);
/// Without it, a busy farm would wake the writer and open the file for every record.
constexpr std::chrono::milliseconds k_HistoryBatchTime(2);
/// Rewriting a large history takes a while, and a full disk often stays full.
constexpr std::chrono::seconds k_HistoryRetryDelay(10);

struct HistoryRecord {
    String unitName;
    UID work;
    UID engine;
    WorkHistoryElement element;
    std::optional<Time> runTime; // see PushHistoryElement

    void AppendTo(JobHistory& history, const Job& job, TryStatistics& tries) const
    {
        history.Append(job, unitName, work, engine, element);
        tries.Add(unitName, element.Status(), runTime.value_or(history.FindWork(work).RunTime()));
    }

    bool IsIn(const JobHistory& history) const
    {
        const WorkRun& run = history.FindWork(work);
        return std::find(run.begin(), run.end(), element) != run.end();
    }

    std::string Pack() const
    {
        return PackBytes([&](OutStream& out) { element.Save(out, unitName, work, engine); });
    }
};

/// The packed records of one queued write. More can join them until the writer takes them, so a
/// writer that is behind catches up. Thread-safe; its lock is a leaf.
class RecordBatch {
public:
    explicit RecordBatch(std::string record) : m_Bytes(std::move(record)) {}

    [[nodiscard]] bool TryAdd(std::string_view record)
    {
        const auto bytes = m_Bytes.Lock();
        if (bytes->empty())
            return false;
        bytes->append(record);
        return true;
    }

    std::string Take() { return m_Bytes.Exchange({}); }

private:
    Guarded<std::string> m_Bytes; // empty once taken
};

void NotifyOfRecord(const Watchers& watchers, const UID& job, const HistoryRecord& record)
{
    if (!watchers.IsWatched({WorkHistoryAddedEvt::TYPE(), job}))
        return;

    const auto message = WorkHistoryElementMsg::Create();
    message->Copy(record.element);
    message->m_Name = record.unitName;
    message->m_WorkID = record.work;
    message->m_JobID = job;
    message->m_EngineID = record.engine;
    watchers.Notify({WorkHistoryAddedEvt::TYPE(), job}, message);
}

template <class Msg>
std::shared_ptr<Message> HistoryMessage(const UID& job, const JobHistory& history)
{
    const auto message = Msg::Create();
    message->m_JobID = job;
    message->m_History = history;
    return message;
}

void SendHistory(Host& host, const Client& client, const UID& job, const JobHistory& history)
{
    if (!client)
        return;

    const bool toMirror = client->ClientType() == k_MasterClient;
    host.SendTo(client,
                toMirror ? HistoryMessage<MasterJobHistoryMsg>(job, history)
                         : HistoryMessage<JobHistoryMsg>(job, history));
}

/// Runs `task` after the writer's queued tasks, and returns its result or rethrows its exception.
template <class Task>
auto AwaitInOrder(Saver& writer, const UID& job, Task task)
{
    const auto shared = std::make_shared<std::packaged_task<decltype(task())()>>(task);
    auto result = shared->get_future();
    writer.Post(job, [shared] { (*shared)(); });
    return result.get();
}

}

struct HistoryMap::PendingLoad {
    /// Their writes are queued behind the load, so it does not find them in the file.
    vector<HistoryRecord> laterRecords;
    set<UID> clients;
    bool relay = false;
};

struct HistoryMap::State {
    Lazy<JobHistory> history; // empty unless `loaded`
    TryStatistics tries; // stay if the records are dropped
    bool loaded = false;
    std::shared_ptr<PendingLoad> load;
    /// The latest queued append. Null if a load is queued behind it.
    std::shared_ptr<RecordBatch> batch;
    TimePoint lastAccess = TimePoint::min(); // the latest use that was not for mirroring
    bool received = false; // from the primary, with records
    unsigned int unwritten = 0; // the number of changes for which the whole file must be written
    bool erased = false;
};

HistoryMap::HistoryMap(Jobs& jobs, const Database& database, Host& host, Masters& masters,
                       Watchers& watchers)
    : m_Jobs(jobs),
      m_Database(database),
      m_Host(host),
      m_Masters(masters),
      m_Watchers(watchers),
      m_Stash(database, k_HistoryExtension),
      m_Files(database),
      m_Writer("HistoryWriter", [this](const UID& job) { Rewrite(job); }, k_HistoryRetryDelay)
{
}

HistoryMap::Entry HistoryMap::Find(const UID& job) const
{
    const auto entries = m_Entries.Lock();
    const auto found = entries->find(job);
    return found == entries->end() ? nullptr : found->second;
}

void HistoryMap::With(const UID& job, auto use) const
{
    const Entry entry = Find(job);
    if (!entry)
        return;

    if (const auto state = entry->Lock(); !state->erased)
        use(*state);
}

void HistoryMap::PostWrite(const UID& job, Saver::Task write, Saver::Delay delay)
{
    if (!m_Database.IsUsed())
        return;

    const auto writeOrRetry = [this, job, write = std::move(write)] {
        try {
            write();
        } catch (...) {
            With(job, [](State& state) { ++state.unwritten; });
            m_Writer.MarkDirty(job, k_HistoryRetryDelay);
            throw;
        }
    };
    m_Writer.Post(job, writeOrRetry, delay);
}

void HistoryMap::RewriteLater(const UID& job, State& state)
{
    if (!m_Database.IsUsed())
        return;

    ++state.unwritten;
    m_Writer.MarkDirty(job);
}

void HistoryMap::Rewrite(const UID& job)
{
    const Entry entry = Find(job);
    if (!entry)
        return;

    std::optional<JobHistory> history;
    unsigned int changes = 0;
    entry->With([&](State& state) {
        if (state.erased || !state.unwritten || !state.loaded)
            return;
        if (state.batch)
            state.batch->Take(); // the history has these records too
        history = *state.history;
        changes = state.unwritten;
    });
    if (!history)
        return;

    const Path file = m_Files.FileOf(job);
    if (!history->Save(job, file))
        FileException::Throw(file, "HistoryMap", "Rewrite", Err::WriteFailed,
                             "History is incomplete");
    entry->With([&](State& state) {
        state.unwritten -= changes;
        UnloadIfUnused(state);
    });
}

void HistoryMap::UnloadIfUnused(State& state)
{
    if (!state.unwritten && state.lastAccess == TimePoint::min())
        Unload(state);
}

void HistoryMap::Unload(State& state)
{
    state.loaded = false;
    JobHistory* const history = state.history.IfCreated();
    if (!history || history->Empty())
        return;

    auto unloaded = std::make_shared<JobHistory>();
    unloaded->Swap(*history);
    m_Writer.Post(UID::Null, [unloaded = std::move(unloaded)] {});
}

void HistoryMap::Add(const UID& job, Start start)
{
    if (start == Start::Empty)
        PostWrite(job, [this, job] { m_Files.Create(job); });

    const Entry entry = std::make_shared<Entry::element_type>();
    entry->Lock()->loaded = start == Start::Empty || !m_Database.IsUsed();
    m_Entries.Lock()->insert_or_assign(job, entry);
}

void HistoryMap::Erase(const UID& job)
{
    // Once it is marked, no write can be queued behind the deletion.
    With(job, [](State& state) { state.erased = true; });
    const auto node = m_Entries.Lock()->extract(job);
    PostWrite(job, [this, job] { m_Files.Delete(job); });
}

void HistoryMap::Clear()
{
    LogDebug("Clearing history map");
    for (const auto& [job, entry] : m_Entries.Exchange({}))
        entry->Lock()->erased = true;
    AwaitInOrder(m_Writer, UID::Null, [this] { m_Files.Forget(); });
}

void HistoryMap::PushHistoryElement(const Job& unit, const UID& engine,
                                    const WorkHistoryElement& element, std::optional<Time> runTime)
{
    Push(unit, engine, element, runTime, Source::ThisMaster);
}

void HistoryMap::PushFromPrimary(const Job& unit, const UID& engine,
                                 const WorkHistoryElement& element)
{
    // Only a history in memory shows whether it already has the element.
    if (Preload(unit.Parent()))
        AwaitLoads();
    // Whole histories and files are on the primary's clock.
    Push(unit, engine, {element.Status(), element.At().GetOriginalTime(), element.Note()},
         /*runTime=*/std::nullopt, Source::Primary);
}

void HistoryMap::Push(const Job& unit, const UID& engine, const WorkHistoryElement& element,
                      std::optional<Time> runTime, Source source)
{
    _CallEntry here;

    const UID id = unit.Parent();
    const auto job = m_Jobs.FindPublished(id);
    if (!job) {
        LogError("Cannot push history element, because job is not found");
        return;
    }

    const HistoryRecord record{unit.Name(), unit.ID(), engine, element, runTime};
    const std::string packed = m_Database.IsUsed() ? record.Pack() : std::string();
    With(id, [&](State& state) {
        if (source == Source::Primary && record.IsIn(*state.history))
            return;

        if (PendingLoad* load = EnsureLoaded(id, state))
            load->laterRecords.push_back(record);
        else
            record.AppendTo(*state.history, *job, state.tries);
        state.lastAccess = SteadyClock::now();

        if (!state.batch || !state.batch->TryAdd(packed)) {
            state.batch = std::make_shared<RecordBatch>(packed);
            const auto append = [this, id, batch = state.batch] {
                m_Files.Append(id, batch->Take());
            };
            PostWrite(id, append, k_HistoryBatchTime);
        }
        m_Masters.Update(
            [&] { return MasterHistoryElementMsg::Create(record.work, engine, element); });
        NotifyOfRecord(m_Watchers, id, record);
    });
}

void HistoryMap::AddNote(const UID& job, const FrameSet& frames, const String& note)
{
    _CallEntry here;

    const auto published = m_Jobs.FindPublished(job);
    With(job, [&](State& state) {
        if (!published || EnsureLoaded(job, state))
            return;

        const WorkHistoryElement element(JobStatus::Changed, Time::CurrentTime(), note);
        for (const auto& [name, unit] : *state.history) {
            const WorkRun& run = unit.LastRun();
            if (run.LastStatus() != JobStatus::Complete
                || !frames.has(FrameRange::Parse(name).first))
                continue;
            const HistoryRecord record{name, run.WorkID(), run.EngineID(), element, std::nullopt};
            record.AppendTo(*state.history, *published, state.tries);
            NotifyOfRecord(m_Watchers, job, record);
        }
        RewriteLater(job, state);
        // A mirror cannot apply single elements of units that have ended.
        m_Masters.Update([&] { return HistoryMessage<MasterJobHistoryMsg>(job, *state.history); });
    });
}

void HistoryMap::Set(const UID& job, JobHistory history)
{
    _CallEntry here;

    With(job, [&](State& state) {
        // A primary that took over during its full update lacks the histories that it had not received.
        state.received = !history.Empty();
        state.tries = TryStatistics(history);
        Complete(job, state, history);
        RewriteLater(job, state);
    });
}

void HistoryMap::SendTo(const UID& job, const Client& client)
{
    _CallEntry here;

    if (!client)
        return;

    With(job, [&](State& state) {
        if (client->ClientType() != k_MasterClient)
            state.lastAccess = SteadyClock::now();
        if (PendingLoad* load = EnsureLoaded(job, state)) {
            LogDebug("... will send history pending load");
            load->clients.insert(client->ID());
        } else {
            SendHistory(m_Host, client, job, *state.history);
        }
    });
}

void HistoryMap::RelayToMirrors(const UID& job)
{
    With(job, [&](State& state) {
        if (PendingLoad* load = EnsureLoaded(job, state))
            load->relay = true;
        else
            m_Masters.Update(HistoryMessage<MasterJobHistoryMsg>(job, *state.history));
    });
}

std::optional<JobHistory> HistoryMap::GetUnwritten(const UID& job) const
{
    std::optional<JobHistory> history;
    With(job, [&](const State& state) {
        if (state.unwritten && state.loaded)
            history = *state.history;
    });
    return history;
}

bool HistoryMap::Preload(const UID& job)
{
    bool isPending = false;
    With(job, [&](State& state) {
        state.lastAccess = SteadyClock::now();
        isPending = EnsureLoaded(job, state) != nullptr;
    });
    return isPending;
}

uint64 HistoryMap::GetFinishedWorkCount(const UID& job)
{
    uint64 count = 0;
    With(job, [&](State& state) {
        if (EnsureLoaded(job, state))
            state.lastAccess = SteadyClock::now();
        else
            count = state.history->size();
    });
    return count;
}

Time HistoryMap::GetAverageWorkTime(const UID& job) const
{
    Time average;
    With(job, [&](const State& state) { average = state.tries.Average(); });
    return average;
}

Time HistoryMap::GetAverageWorkTime(const UID& job, const String& unitName) const
{
    Time average;
    With(job, [&](const State& state) { average = state.tries.Average(unitName); });
    return average;
}

Time HistoryMap::GetLongestStop(const UID& job, const String& unitName) const
{
    Time longest;
    With(job, [&](const State& state) { longest = state.tries.LongestStop(unitName); });
    return longest;
}

HistoryMap::PendingLoad* HistoryMap::EnsureLoaded(const UID& job, State& state)
{
    if (state.loaded || state.load)
        return state.load.get();

    // The job's present state goes with the records that are in the file by now: if it finishes
    // before the load runs, the load must not cancel the tries whose end is still queued.
    const auto published = m_Jobs.FindPublished(job);
    if (!published)
        return nullptr;

    if (WouldLog(LogLevel::Debug))
        LogDebug("Adding pending history load for: " + published->Name());
    state.load = std::make_shared<PendingLoad>();
    state.batch.reset();
    m_Writer.Post(job, [this, published, load = state.load] { Load(*published, load); });
    return state.load.get();
}

void HistoryMap::Load(const Job& job, const std::shared_ptr<PendingLoad>& load)
{
    _CallEntry here;

    const UID id = job.ID();
    JobHistory history;
    Time latest;
    try {
        latest = m_Files.Load(job, history);
        if (WouldLog(LogLevel::Debug)) {
            LogDebug(">>>[{{}}]    Loaded History for '" + job.Name() + "' (" + job.TypeString()
                     + ") from " + m_Files.FileOf(id));
        }
    } catch (const std::exception&) {
        LogWarning("... Ignored history file because of exception: " + m_Files.FileOf(id));
    }

    With(id, [&](State& state) {
        if (state.load != load)
            return;

        if (!state.tries.Average())
            state.tries = TryStatistics(history);
        for (const HistoryRecord& record : load->laterRecords)
            record.AppendTo(history, job, state.tries);
        if (m_Watchers.IsWatched({id}))
            m_Watchers.Notify({id}, HistoryMessage<JobHistoryMsg>(id, history));
        Complete(id, state, history);
        UnloadIfUnused(state);
    });

    if (latest && job.IsFinished() && !job.FinishedTime())
        SupplyFinishedTime(id, latest);
}

void HistoryMap::Complete(const UID& job, State& state, JobHistory& history)
{
    if (!history.Empty() || state.history.IfCreated())
        state.history->Swap(history);
    state.loaded = true;

    const auto load = std::exchange(state.load, nullptr);
    if (!load)
        return;

    if (load->relay)
        m_Masters.Update([&] { return HistoryMessage<MasterJobHistoryMsg>(job, *state.history); });
    for (const UID& client : load->clients) {
        LogDebug("... Sending history for Job: " + m_Jobs.FindJobName(job) + " to "
                 + client.ToString());
        SendHistory(m_Host, m_Host.FindClient(client), job, *state.history);
    }
}

void HistoryMap::SupplyFinishedTime(const UID& id, Time latest)
{
    LockedJob job = m_Jobs.FindAndLock(id);
    if (!job || !job->IsFinished() || job->FinishedTime())
        return;

    job->SetFinishedTime(latest);
    job.Save(LockedJob::Relay::Yes);
    m_Watchers.Notify(
        {JobParameterChangedEvt::TYPE(), id},
        JobParameterMsg::Create(id, p_FinishedTime, job->GetParameterString(p_FinishedTime)));
}

void HistoryMap::AwaitLoads()
{
    AwaitInOrder(m_Writer, UID::Null, [] {});
}

void HistoryMap::Prune(TimePoint now, const std::function<bool(const UID& job)>& hasWorkOut)
{
    // Without a database the records in memory are the only ones.
    if (!m_Database.IsUsed() || m_NextPrune.Copy() >= now)
        return;

    _CallEntry here;

    m_NextPrune.Exchange(now + k_HistoryPruneInterval);
    const TimePoint cutoff = now - k_HistoryIdleTime;
    const auto isIdle = [&](const State& state) {
        return state.loaded && !state.unwritten && state.lastAccess < cutoff;
    };

    const auto entries = m_Entries.Copy();
    LogDebug(SFormat("Pruning History: %zu in set,  last access < ", entries.size())
             + FormatTimePoint(cutoff));

    String pruned;
    for (const auto& [job, entry] : entries) {
        if (!entry->With(isIdle) || hasWorkOut(job))
            continue;

        const auto state = entry->Lock();
        if (!isIdle(*state))
            continue;

        Unload(*state);
        pruned += "\r\n\t{" + job.ToString() + "} " + m_Jobs.FindJobName(job)
            + "  last accessed: " + FormatTimePoint(state->lastAccess);
    }
    if (!pruned.Empty())
        LogDebug(">>>[{{}}]    Pruned history:" + pruned);
}

std::string HistoryMap::ReadFile(const UID& job)
{
    if (!m_Database.IsUsed())
        return {};
    return AwaitInOrder(m_Writer, job, [&] { return m_Files.Read(job); });
}

void HistoryMap::RestoreFile(const UID& job, const std::string& contents)
{
    AwaitInOrder(m_Writer, job, [&] { ReplaceBytes(m_Files.FileOf(job), contents); });
}

bool HistoryMap::WasReceived(const UID& job) const
{
    bool received = false;
    With(job, [&](const State& state) { received = state.received; });
    return received;
}

void HistoryMap::RecoverStash()
{
    // A job gets an empty history file as soon as it is received.
    m_Stash.Recover([this](const UID& job) { return m_Files.HasRecords(job); });
}

void HistoryMap::BeginFullUpdate()
{
    // In the stash, an empty file could replace an older one that has records.
    m_Files.DeleteEmpty();
    m_Stash.StashOldData();
}

void HistoryMap::EndFullUpdate()
{
    m_Stash.CleanOldData([this](const UID& job) { return WasReceived(job); });
}

void HistoryMap::AbandonFullUpdate()
{
    m_Stash.Restore([this](const UID& job) { return WasReceived(job); });
}

void HistoryMap::ReportStatistics(FILE* out) const
{
    const auto entries = m_Entries.Copy();
    const auto loaded = std::ranges::count_if(
        entries, [](const auto& entry) { return entry.second->Lock()->loaded; });
    _DoFTrace(out, "Master Jobs History database\n\t%zu known, %td loaded\n\n", entries.size(),
              loaded);
}

}
