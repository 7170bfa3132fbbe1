#include <plonix/saver.h>

#include <future>

#include <zelk/calltrace.h>
#include <zelk/failure.h>
#include <zelk/guarded.h>
#include <zelk/log.h>
#include <zelk/thread.h>

#include "base/idlocks.h"

namespace plonix {
namespace {

using SaverClock = std::chrono::steady_clock;

/// The saves and tasks that are waiting, ordered by when they are due.
class SaveSchedule {
public:
    struct Entry {
        UID id;
        Saver::Task task; // empty for a save
    };

    /// Each ID has at most one save, due at the earliest time that was asked for.
    void AddSave(const UID& id, SaverClock::time_point due)
    {
        const auto known = m_Dirty.find(id);
        if (known != m_Dirty.end() && known->second->first <= due)
            return;
        RemoveSave(id);
        m_Dirty[id] = m_Entries.emplace(due, Entry{id, {}});
    }

    void RemoveSave(const UID& id)
    {
        if (const auto node = m_Dirty.extract(id))
            m_Entries.erase(node.mapped());
    }

    vector<UID> TakeAllSaves()
    {
        vector<UID> ids;
        for (const auto& [id, entry] : std::exchange(m_Dirty, {})) {
            ids.push_back(id);
            m_Entries.erase(entry);
        }
        return ids;
    }

    /// Tasks keep their order, so earlier ones become due no later than this one.
    void AddTask(Saver::Task task, SaverClock::time_point due)
    {
        for (auto later = m_Entries.upper_bound(due); later != m_Entries.end();) {
            if (const auto entry = later++; entry->second.task)
                m_Entries.emplace(due, std::move(m_Entries.extract(entry).mapped()));
        }
        m_Entries.emplace(due, Entry{{}, std::move(task)});
    }

    SaverClock::time_point NextDue() const
    {
        return m_Entries.empty() ? SaverClock::time_point::max() : m_Entries.begin()->first;
    }

    /// The schedule must not be empty.
    Entry TakeNext()
    {
        Entry entry = std::move(m_Entries.extract(m_Entries.begin()).mapped());
        if (!entry.task)
            m_Dirty.erase(entry.id);
        return entry;
    }

private:
    using Entries = std::multimap<SaverClock::time_point, Entry>;

    Entries m_Entries;
    map<UID, Entries::iterator> m_Dirty;
};

}

class Saver::SaveThread final : public Thread {
public:
    SaveThread(const String& name, Write write, Delay retryDelay)
        : Thread(name),
          m_Write(std::move(write)),
          m_RetryDelay(retryDelay)
    {
    }

    void ScheduleSave(const UID& id, Delay delay)
    {
        m_Schedule.Lock()->AddSave(id, SaverClock::now() + delay);
        m_Scheduled.notify_one();
    }

    void ScheduleTask(Task task, Delay delay = {})
    {
        m_Schedule.Lock()->AddTask(std::move(task), SaverClock::now() + delay);
        m_Scheduled.notify_one();
    }

    /// Runs `task` on this thread after everything that is already due, and waits for it.
    bool Await(const std::function<bool()>& task)
    {
        const auto shared = std::make_shared<std::packaged_task<bool()>>(task);
        std::future<bool> result = shared->get_future();
        ScheduleTask([shared] { (*shared)(); });
        return result.get();
    }

    vector<UID> TakeAllSaves() { return m_Schedule.Lock()->TakeAllSaves(); }

    bool Save(const UID& id)
    {
        _CallEntry here;

        const IDLocks::Hold hold(m_Locks, id);
        // Cleared before the state is read, so that a change during the write is saved again.
        m_Schedule.Lock()->RemoveSave(id);
        if (Attempt("save", id, [&] { m_Write(id); }))
            return true;

        // A full disk is often temporary; the object stays dirty so that its change is not lost.
        ScheduleSave(id, m_RetryDelay);
        return false;
    }

    void RunExclusive(const UID& id, const Task& task)
    {
        const IDLocks::Hold hold(m_Locks, id);
        task();
    }

    /// Logs an exception from `task` and returns false.
    bool Attempt(const char* action, const UID& id, const Task& task) const
    {
        const std::optional<String> failure = FailureOf(task);
        if (failure)
            LogError(Name() + ": unable to " + action + " " + id.ToString() + ": " + *failure);
        return !failure;
    }

private:
    bool Execute() override
    {
        const SaveSchedule::Entry entry = WaitForNext();
        if (entry.task)
            entry.task();
        else
            Save(entry.id);
        return true;
    }

    SaveSchedule::Entry WaitForNext()
    {
        auto schedule = m_Schedule.Lock();
        for (auto due = schedule->NextDue(); due > SaverClock::now(); due = schedule->NextDue())
            schedule.WaitUntil(m_Scheduled, due, [&] { return schedule->NextDue() < due; });
        return schedule->TakeNext();
    }

    // Owners flush while the program ends, so only the Saver's destructor stops the thread.
    void OnLibCleanup() override {}
    bool OnException(const Exception*) override { return true; }

    const Write m_Write;
    const Delay m_RetryDelay;
    IDLocks m_Locks; // taken before m_Schedule
    Guarded<SaveSchedule> m_Schedule;
    std::condition_variable m_Scheduled;
};

Saver::Saver(const String& name, Write write, Delay retryDelay)
    : m_Thread(std::make_unique<SaveThread>(name, std::move(write), retryDelay))
{
    m_Thread->Start();
}

Saver::~Saver()
{
    Flush();
    m_Thread->ScheduleTask([this] { m_Thread->Signal(0); });
    m_Thread->WaitFor();
}

void Saver::MarkDirty(const UID& id, Delay delay)
{
    m_Thread->ScheduleSave(id, delay);
}

bool Saver::SaveNow(const UID& id)
{
    return m_Thread->Save(id);
}

void Saver::Post(const UID& id, Task task, Delay delay)
{
    Task exclusive = [this, id, task = std::move(task)] {
        m_Thread->Attempt("update the files of", id, [&] { RunExclusive(id, task); });
    };
    m_Thread->ScheduleTask(std::move(exclusive), delay);
}

void Saver::RunExclusive(const UID& id, const Task& task)
{
    m_Thread->RunExclusive(id, task);
}

bool Saver::Flush()
{
    _CallEntry here;

    return m_Thread->Await([this] {
        bool saved = true;
        for (const UID& id : m_Thread->TakeAllSaves())
            saved &= m_Thread->Save(id);
        return saved;
    });
}

set<UID> Saver::Discard()
{
    _CallEntry here;

    set<UID> discarded;
    const auto discard = [&] {
        const vector<UID> ids = m_Thread->TakeAllSaves();
        discarded.insert(ids.begin(), ids.end());
        return true;
    };
    discard();
    // The save in progress may fail and schedule a retry.
    m_Thread->Await(discard);
    return discarded;
}

}
