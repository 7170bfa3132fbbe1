#include "threads/taskqueue.h"

#include <algorithm>
#include <cstring>

#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/platform.h>
#include <zelk/thread.h>

namespace zelk {
namespace {

/// Never throws: the pool goes on.
void LogTaskFailure(const String& name, const UID& id, const Exception* e)
{
    try {
        if (e) {
            LogWarning("Task '" + name + "' caused exception. ID: " + id.ToString() + k_NL
                       + e->Message());
            return;
        }
        LogWarning("Task '" + name + "' caused unknown exception! ID: " + id.ToString());
        Log::DumpAll("Unhandled unknown exception in a thread queue task:\n\ttype: " + name
                     + "\n\tfor : " + id.ToString());
    } catch (const std::exception&) {
    }
}

}

constinit thread_local TaskQueue::Item* TaskQueue::t_Running = nullptr;

TaskQueue::TaskQueue()
    : m_MostOfOneName(std::max(Platform::GetCPUCount() * 3 / 4, 1U)),
      m_Generations{{1}}
{
}

size_t TaskQueue::KeyHash::operator()(const Key& key) const
{
    size_t halves[2];
    std::memcpy(halves, key.id.BinaryData(), sizeof halves);
    return halves[0] ^ halves[1] ^ reinterpret_cast<size_t>(key.limit);
}

TaskQueue::Items TaskQueue::TakeFirst(Items& items)
{
    Items first;
    first.splice(first.end(), items, items.begin());
    return first;
}

void TaskQueue::Add(Task task, const String& name, const UID& id)
{
    Lock lock(m_Lock);
    EnterLane(Accept(task, name, id));
}

void TaskQueue::AddFirst(Task task, const String& name, const UID& id)
{
    Lock lock(m_Lock);
    Items one = Accept(task, name, id);
    if (id) {
        const auto [place, isNew] = m_Lanes.try_emplace({id, nullptr});
        Lane& lane = place->second;
        one.front().lane = &lane;
        if (lane.running) {
            lane.waiting.splice(lane.waiting.begin(), one);
            return;
        }
        if (!isNew) {
            // The lane's first task is ready: the new one takes its place.
            const auto first = std::find_if(m_Ready.begin(), m_Ready.end(),
                                            [&](const Item& ready) { return ready.lane == &lane; });
            lane.waiting.splice(lane.waiting.begin(), m_Ready, first);
        }
    }
    m_Ready.splice(m_Ready.begin(), one);
    WakeWorker();
}

bool TaskQueue::AddThrottled(Task task, const String& name, const UID& id)
{
    Lock lock(m_Lock);
    ++m_Throttling.requests;
    Limit* limit = &m_Limits[name];
    if (id) {
        const auto equal = m_Lanes.find({id, limit});
        if (equal != m_Lanes.end() && (!equal->second.running || !equal->second.waiting.empty())) {
            ++m_Throttling.skipped;
            return false;
        }
    }
    Items one = Accept(task, name, id);
    one.front().limit = limit;
    EnterLane(std::move(one));
    return true;
}

TaskQueue::Items TaskQueue::Accept(Task& task, const String& name, const UID& id)
{
    Items one;
    if (m_Spare.empty())
        one.emplace_back();
    else
        one = TakeFirst(m_Spare);

    Item& item = one.front();
    item.task.swap(task);
    item.name = name;
    item.id = id;
    item.limit = nullptr;
    item.lane = nullptr;
    item.guest = false;
    item.generation = t_Running ? t_Running->generation : &m_Generations.back();
    ++item.generation->unfinished;
    return one;
}

void TaskQueue::EnterLane(Items one)
{
    Item& item = one.front();
    if (!item.id) {
        EnterLimit(std::move(one));
        return;
    }

    const auto [place, isNew] = m_Lanes.try_emplace({item.id, item.limit});
    Lane& lane = place->second;
    item.lane = &lane;
    if (isNew) {
        EnterLimit(std::move(one));
        return;
    }
    m_Throttling.delayed += item.limit != nullptr;
    lane.waiting.splice(lane.waiting.end(), one);
    if (m_Helpers > 0)
        m_Progress.notify_all();
}

void TaskQueue::EnterLimit(Items one)
{
    Limit* limit = one.front().limit;
    if (!limit) {
        MakeReady(std::move(one));
        return;
    }
    limit->waiting.splice(limit->waiting.end(), one);
    Admit(*limit);
    m_Throttling.delayed += !limit->waiting.empty();
}

void TaskQueue::Admit(Limit& limit)
{
    while (limit.admitted < m_MostOfOneName && !limit.waiting.empty()) {
        ++limit.admitted;
        MakeReady(TakeFirst(limit.waiting));
    }
}

void TaskQueue::MakeReady(Items one)
{
    m_Ready.splice(m_Ready.end(), one);
    WakeWorker();
}

void TaskQueue::WakeWorker()
{
    // One at a time, and it wakes the next when there is more to do: waking takes longer than many
    // a task, and the threads that are up may have done them all by then.
    if (m_Sleeping > 0 && !m_Waking) {
        m_Waking = true;
        m_Wake.notify_one();
    }
    if (m_Helpers > 0)
        m_Progress.notify_all();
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
    const auto worker = m_Workers.insert(m_Workers.end(), {Thread::CurrentThreadName()});
    while (!m_Stopped) {
        if (m_Ready.empty()) {
            ++m_Sleeping;
            m_Wake.wait(lock);
            --m_Sleeping;
            m_Waking = false;
            continue;
        }

        Items one = TakeFirst(m_Ready);
        if (!m_Ready.empty())
            WakeWorker();
        worker->working = true;
        Run(std::move(one), lock);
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
    m_Wake.notify_all();
}

void TaskQueue::Run(Items one, Lock& lock)
{
    Item& item = one.front();
    if (item.lane)
        item.lane->running = true;
    m_Throttling.run += item.limit != nullptr;
    lock.unlock();

    Item* outer = std::exchange(t_Running, &item);
    try {
        item.task();
    } catch (...) {
        Exception::Current([&](const Exception* e) { LogTaskFailure(item.name, item.id, e); });
    }
    // What the task holds goes before it counts as done.
    item.task = nullptr;
    t_Running = outer;

    lock.lock();
    if (!item.guest)
        Leave(item);
    CountAsDone(*item.generation);
    if (m_Spare.size() < k_MostSpare)
        m_Spare.splice(m_Spare.begin(), one);
}

void TaskQueue::Leave(const Item& item)
{
    if (item.limit) {
        --item.limit->admitted;
        Admit(*item.limit);
    }
    if (!item.lane)
        return;
    item.lane->running = false;
    if (item.lane->waiting.empty())
        m_Lanes.erase({item.id, item.limit});
    else
        EnterLimit(TakeFirst(item.lane->waiting));
}

void TaskQueue::CountAsDone(Generation& generation)
{
    if (--generation.unfinished <= generation.flushing)
        m_Progress.notify_all();
    while (m_Generations.size() > 1 && m_Generations.front().unfinished == 0)
        m_Generations.pop_front();
}

void TaskQueue::Flush()
{
    _CallEntry here;

    const Item* caller = t_Running;
    Lock lock(m_Lock);
    const uint64 last = m_Generations.back().number;
    m_Generations.push_back({last + 1});
    if (caller)
        ++caller->generation->flushing;
    m_Progress.notify_all();

    while (!HaveRun(last, caller)) {
        Items one = TakeFor(caller);
        if (!one.empty()) {
            Run(std::move(one), lock);
            continue;
        }
        const bool helps = Helps(caller);
        m_Helpers += helps;
        m_Progress.wait(lock);
        m_Helpers -= helps;
    }
    if (caller)
        --caller->generation->flushing;
}

bool TaskQueue::HaveRun(uint64 generation, const Item* caller) const
{
    // Tasks that wait in Flush don't wait for each other.
    return std::all_of(m_Generations.begin(), m_Generations.end(), [&](const Generation& each) {
        return each.number > generation || each.unfinished == (caller ? each.flushing : 0);
    });
}

TaskQueue::Items TaskQueue::TakeFor(const Item* caller)
{
    // What stands behind a task that waits here can't run anywhere else.
    if (caller && caller->lane && !caller->lane->waiting.empty()) {
        Items one = TakeFirst(caller->lane->waiting);
        one.front().guest = true;
        return one;
    }
    if (caller && caller->limit && !caller->limit->waiting.empty()) {
        ++caller->limit->admitted;
        return TakeFirst(caller->limit->waiting);
    }
    return Helps(caller) && !m_Ready.empty() ? TakeFirst(m_Ready) : Items();
}

bool TaskQueue::Helps(const Item* caller) const
{
    return caller || (m_Stopped && m_Workers.empty());
}

template <class Visitor>
void TaskQueue::VisitWaiting(Visitor visit) const
{
    std::for_each(m_Ready.begin(), m_Ready.end(), visit);
    for (const auto& [name, limit] : m_Limits)
        std::for_each(limit.waiting.begin(), limit.waiting.end(), visit);
    for (const auto& [key, lane] : m_Lanes)
        std::for_each(lane.waiting.begin(), lane.waiting.end(), visit);
}

void TaskQueue::Report(FILE* file) const
{
    Lock lock(m_Lock);
    uint64 taskCount = 0;
    uint64 throttledCount = 0;
    String tasks;
    String throttled;
    VisitWaiting([&](const Item& item) {
        const String id = "{" + item.id.ToString() + "}";
        if (item.limit) {
            ++throttledCount;
            throttled += "    " + id + ":  " + item.name + "\n";
        } else {
            ++taskCount;
            tasks += " ... " + id + " " + item.name + "\n";
        }
    });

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
