#include "threads/taskqueue.h"

#include <algorithm>

#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/platform.h>
#include <zelk/thread.h>

namespace zelk {
namespace {

/// Never throws, so that the pool keeps running. `e` is null unless the task threw a
/// std::exception.
void LogTaskFailure(const String& name, const UID& id, const std::exception* e)
{
    try {
        if (!e) {
            LogWarning("Task '" + name + "' caused unknown exception! ID: " + id.ToString());
            Log::DumpAll("Unhandled unknown exception in a thread queue task:\n\ttype: " + name
                         + "\n\tfor : " + id.ToString());
            return;
        }
        LogWarning("Task '" + name + "' caused exception. ID: " + id.ToString());
        if (!dynamic_cast<const Exception*>(e)) // an Exception was logged when it was thrown
            LogWarning(e->what());
    } catch (const std::exception&) {
    }
}

}

constinit thread_local const TaskQueue::Running* TaskQueue::t_Running = nullptr;

TaskQueue::TaskQueue()
    : m_MaxRunningPerName(std::max(Platform::GetCPUCount() * 3 / 4, 1U)),
      m_Generations{{1}}
{
}

size_t TaskQueue::KeyHash::operator()(const Key& key) const
{
    return std::hash<UID>()(key.id) ^ reinterpret_cast<size_t>(key.limit);
}

void TaskQueue::TaskList::Add(ItemPtr item)
{
    if (!m_First || item->number > m_Last->number) {
        Item* last = item.get();
        (m_First ? m_Last->next : m_First) = std::move(item);
        m_Last = last;
    } else if (item->number < m_First->number) {
        item->next = std::move(m_First);
        m_First = std::move(item);
    } else {
        m_Heap.push_back({item->number, std::move(item)});
        std::push_heap(m_Heap.begin(), m_Heap.end());
    }
}

TaskQueue::ItemPtr TaskQueue::TaskList::Take()
{
    if (m_Heap.empty() || (m_First && m_First->number < m_Heap.front().number)) {
        ItemPtr item = std::move(m_First);
        m_First = std::move(item->next);
        return item;
    }

    std::pop_heap(m_Heap.begin(), m_Heap.end());
    ItemPtr item = std::move(m_Heap.back().item);
    m_Heap.pop_back();
    return item;
}

TaskQueue::ItemPtr TaskQueue::TaskList::Take(const Lane& lane)
{
    ItemPtr found;
    TaskList all = std::exchange(*this, {});
    while (!all.Empty()) {
        ItemPtr item = all.Take();
        if (item->lane == &lane)
            found = std::move(item);
        else
            Add(std::move(item));
    }
    return found;
}

template <class Visitor>
void TaskQueue::TaskList::ForEach(Visitor visit) const
{
    for (const Item* item = m_First.get(); item; item = item->next.get())
        visit(*item);
    for (const HeapEntry& entry : m_Heap)
        visit(*entry.item);
}

void TaskQueue::Add(Task task, const String& name, const UID& id, bool urgent)
{
    ItemPtr item = std::make_unique<Item>(0, std::move(task), name, id);

    Lock lock(m_Lock);
    Accept(std::move(item), urgent);
}

bool TaskQueue::AddThrottled(Task task, const String& name, const UID& id)
{
    ItemPtr item = std::make_unique<Item>(0, std::move(task), name, id);

    Lock lock(m_Lock);
    ++m_Throttling.requests;
    item->limit = &m_Limits[name];
    if (id) {
        const auto equal = m_Lanes.find({id, item->limit});
        if (equal != m_Lanes.end() && (!equal->second.running || !equal->second.waiting.Empty())) {
            ++m_Throttling.skipped;
            return false;
        }
    }
    Accept(std::move(item));
    return true;
}

void TaskQueue::Accept(ItemPtr item, bool urgent)
{
    bool laneIsNew = true;
    if (item->id) {
        const auto [place, isNew] = m_Lanes.try_emplace({item->id, item->limit});
        item->lane = &place->second;
        laneIsNew = isNew;
    }

    // From here on nothing can fail.
    ++m_Accepted;
    item->number = urgent ? -m_Accepted : m_Accepted;
    item->generation = t_Running ? t_Running->item.generation : &m_Generations.back();
    ++item->generation->unfinished;
    if (laneIsNew) {
        Release(std::move(item));
        return;
    }

    Lane& lane = *item->lane;
    m_Throttling.delayed += item->limit != nullptr;
    item->generation->stalled += lane.flushing;
    lane.waiting.Add(std::move(item));
    if (urgent && !lane.running) {
        lane.waiting.Add(m_Ready.Take(lane));
        m_Ready.Add(lane.waiting.Take());
    }
    Wake();
}

void TaskQueue::Release(ItemPtr item)
{
    Limit* limit = item->limit;
    if (!limit) {
        m_Ready.Add(std::move(item));
        Wake();
        return;
    }
    limit->waiting.Add(std::move(item));
    Admit(*limit);
    m_Throttling.delayed += !limit->waiting.Empty();
}

void TaskQueue::Admit(Limit& limit)
{
    while (limit.admitted < m_MaxRunningPerName && !limit.waiting.Empty()) {
        ++limit.admitted;
        m_Ready.Add(limit.waiting.Take());
    }
    Wake();
}

void TaskQueue::Wake()
{
    // Wake one worker at a time; it wakes the next if work remains. A wakeup takes longer than many
    // tasks, so the running workers may have emptied the queue by then.
    if (!m_Ready.Empty() && !m_Sleeping.empty() && !m_Waking)
        WakeLatestSleeper();
    if (m_Helpers > 0)
        m_Progress.notify_all();
}

void TaskQueue::WakeLatestSleeper()
{
    Worker& worker = *m_Sleeping.back();
    m_Sleeping.pop_back();
    m_Waking = true;
    worker.sleeping = false;
    worker.wake.notify_one();
}

void TaskQueue::Sleep(Worker& worker, Lock& lock)
{
    m_Sleeping.push_back(&worker);
    worker.sleeping = true;
    worker.wake.wait(lock, [&] { return !worker.sleeping; });
    m_Waking = false;
}

void TaskQueue::Open()
{
    Lock lock(m_Lock);
    m_Stopped = false;
}

void TaskQueue::Work()
{
    _CallEntry here;

    Lock lock(m_Lock);
    const auto worker = m_Workers.emplace(m_Workers.end(), Thread::CurrentThreadName());
    while (!m_Stopped) {
        if (m_Ready.Empty()) {
            Sleep(*worker, lock);
            continue;
        }

        ItemPtr item = m_Ready.Take();
        Wake();
        worker->working = true;
        Run(std::move(item), lock);
        worker->working = false;
        ++worker->tasks;
    }
    m_Workers.erase(worker);
    m_Progress.notify_all();
}

void TaskQueue::Stop()
{
    Lock lock(m_Lock);
    m_Stopped = true;
    while (!m_Sleeping.empty())
        WakeLatestSleeper();
}

void TaskQueue::Run(ItemPtr item, Lock& lock)
{
    if (item->lane)
        item->lane->running = true;
    m_Throttling.run += item->limit != nullptr;
    lock.unlock();

    const Running running{*item, t_Running};
    t_Running = &running;
    try {
        item->task();
    } catch (const std::exception& e) {
        LogTaskFailure(item->name, item->id, &e);
    } catch (...) {
        LogTaskFailure(item->name, item->id, nullptr);
    }
    item->task = nullptr; // destroy its captures before it counts as finished
    t_Running = running.outer;

    lock.lock();
    ReleaseSuccessors(*item);
    Generation& generation = *item->generation;
    if (--generation.unfinished <= generation.stalled)
        m_Progress.notify_all();
}

void TaskQueue::ReleaseSuccessors(const Item& item)
{
    if (item.limit) {
        --item.limit->admitted;
        Admit(*item.limit);
    }
    if (!item.lane)
        return;
    item.lane->running = false;
    if (item.lane->waiting.Empty())
        m_Lanes.erase({item.id, item.limit});
    else
        Release(item.lane->waiting.Take());
}

void TaskQueue::Flush()
{
    _CallEntry here;

    const Item* caller = t_Running ? &t_Running->item : nullptr;
    Lock lock(m_Lock);
    const uint64 last = m_Generations.back().number;
    m_Generations.push_back({last + 1});
    if (caller)
        SetFlushing(*caller, true);
    m_Progress.notify_all();

    while (!HaveRun(last, caller != nullptr)) {
        if (ItemPtr item = TakeWhileFlushing()) {
            Run(std::move(item), lock);
            continue;
        }
        const bool runsTasks = RunsTasksInFlush();
        m_Helpers += runsTasks;
        m_Progress.wait(lock);
        m_Helpers -= runsTasks;
    }
    if (caller)
        SetFlushing(*caller, false);
    m_Generations.remove_if([this](const Generation& each) {
        return each.unfinished == 0 && &each != &m_Generations.back();
    });
}

void TaskQueue::SetFlushing(const Item& item, bool flushing)
{
    const auto count = [flushing](const Item& each) {
        each.generation->stalled += flushing ? 1 : -1;
    };
    count(item);
    if (item.lane) {
        item.lane->flushing = flushing;
        item.lane->waiting.ForEach(count);
    }
}

bool TaskQueue::HaveRun(uint64 generation, bool asTask) const
{
    // A task that waited for stalled tasks could deadlock with them.
    return std::all_of(m_Generations.begin(), m_Generations.end(), [&](const Generation& each) {
        return each.number > generation || each.unfinished == (asTask ? each.stalled : 0);
    });
}

TaskQueue::ItemPtr TaskQueue::TakeWhileFlushing()
{
    // A throttled task that is in Flush lends its slot to the tasks that wait for one.
    for (const Running* running = t_Running; running; running = running->outer) {
        Limit* limit = running->item.limit;
        if (limit && !limit->waiting.Empty()) {
            ++limit->admitted;
            return limit->waiting.Take();
        }
    }
    return RunsTasksInFlush() && !m_Ready.Empty() ? m_Ready.Take() : nullptr;
}

bool TaskQueue::RunsTasksInFlush() const
{
    return t_Running || (m_Stopped && m_Workers.empty());
}

map<int64, const TaskQueue::Item*> TaskQueue::Waiting() const
{
    map<int64, const Item*> items;
    const auto add = [&](const Item& item) { items.emplace(item.number, &item); };
    m_Ready.ForEach(add);
    for (const auto& [name, limit] : m_Limits)
        limit.waiting.ForEach(add);
    for (const auto& [key, lane] : m_Lanes)
        lane.waiting.ForEach(add);
    return items;
}

void TaskQueue::Report(FILE* file) const
{
    Lock lock(m_Lock);
    uint64 taskCount = 0;
    uint64 throttledCount = 0;
    String tasks;
    String throttled;
    for (const auto& [number, item] : Waiting()) {
        const String id = "{" + item->id.ToString() + "}";
        if (item->limit) {
            ++throttledCount;
            throttled += "    " + id + ":  " + item->name + "\n";
        } else {
            ++taskCount;
            tasks += " ... " + id + " " + item->name + "\n";
        }
    }

    String text =
        SFormat("TaskQueue has %llu tasks in it, with %zu threads\n", taskCount, m_Workers.size());
    for (const Worker& worker : m_Workers)
        text += SFormat("    %s %s  %lu Tasks processed\n", worker.name.c_str(),
                        worker.working ? "WORKING" : "waiting", worker.tasks);
    text += tasks + "IDs blocked:\n";
    for (const auto& [key, lane] : m_Lanes) {
        if (lane.running && !key.limit)
            text += "\t" + key.id.ToString() + "\n";
    }

    text += SFormat("\n\nTT ::: ThrottledTaskQueue:\n"
                    "%llu Requests, %llu Run, %llu Skipped, %llu Throttled, %llu Queued\n",
                    m_Throttling.requests, m_Throttling.run, m_Throttling.skipped,
                    m_Throttling.delayed, throttledCount);
    text += throttled + "\n";
    lock.unlock();

    fputs(text.c_str(), file);
}

}
