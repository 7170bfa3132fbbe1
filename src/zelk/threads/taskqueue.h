#pragma once

#include <condition_variable>
#include <mutex>
#include <unordered_map>

#include <zelk/threadpool.h>

namespace zelk {

/// The queue behind ThreadPool. Tasks run in FIFO order as far as their constraints allow.
///
/// The ready list holds only tasks that can run now, so workers never search. Every other task
/// waits in the Lane of its ID or, if it is throttled, in the Limit of its name, until a finishing
/// task releases it.
///
/// Thread-safe.
class TaskQueue {
public:
    using Task = ThreadPool::Task;

    TaskQueue();

    /// An urgent task is queued ahead of all waiting tasks.
    void Add(Task task, const String& name, const UID& id, bool urgent = false);
    /// Returns false if a task with the same name and ID is already waiting.
    bool AddThrottled(Task task, const String& name, const UID& id);

    /// Must be called before workers are started.
    void Open();
    /// Runs tasks on the calling thread until Stop.
    void Work();
    void Stop();

    /// See ThreadPool::Flush.
    void Flush();

    void Report(FILE* file) const;

private:
    struct Generation;
    struct Limit;
    struct Lane;

    struct Item {
        int64 number; // the sort key; negative for urgent tasks
        Task task;
        String name;
        UID id;
        Limit* limit = nullptr;
        Lane* lane = nullptr;
        Generation* generation = nullptr;
        std::unique_ptr<Item> next;
    };

    using ItemPtr = std::unique_ptr<Item>;
    using Lock = std::unique_lock<std::mutex>;

    /// Tasks sorted by number. Insertion at either end takes constant time.
    class TaskList {
    public:
        bool Empty() const { return !m_First && m_Heap.empty(); }
        void Add(ItemPtr item);
        ItemPtr Take();
        /// Removes the lane's only task in this list. Takes linear time.
        ItemPtr Take(const Lane& lane);
        template <class Visitor>
        void ForEach(Visitor visit) const;

    private:
        struct HeapEntry {
            int64 number;
            ItemPtr item;
            bool operator<(const HeapEntry& other) const { return number > other.number; }
        };

        ItemPtr m_First; // linked list of the tasks that were added at an end
        Item* m_Last = nullptr;
        vector<HeapEntry> m_Heap; // min-heap of the rest
    };

    /// The tasks accepted between two calls of Flush, and the tasks that they queue.
    struct Generation {
        uint64 number;
        size_t unfinished = 0;
        size_t stalled = 0; // unfinished tasks that are in Flush or behind the key of one that is
    };

    /// The throttled tasks of one name.
    struct Limit {
        unsigned int admitted = 0;
        TaskList waiting;
    };

    struct Key {
        UID id;
        const Limit* limit; // throttled tasks use separate lanes
        bool operator==(const Key&) const = default;
    };
    struct KeyHash {
        size_t operator()(const Key& key) const;
    };

    /// Exists while there are tasks with this key. `waiting` holds all but the first of them.
    struct Lane {
        bool running = false; // the first task is running
        bool flushing = false; // the first task is in Flush
        TaskList waiting;
    };

    /// An entry in a thread's stack of running tasks. Tasks nest when Flush runs other tasks.
    struct Running {
        Item& item;
        const Running* outer;
    };

    struct Worker {
        String name;
        bool working = false;
        bool sleeping = false;
        unsigned long tasks = 0;
        // Not shared, because glibc can lose a wakeup among several waiters (bug 25847).
        std::condition_variable wake{};
    };

    // These require m_Lock. Run and Sleep release it meanwhile.

    void Accept(ItemPtr item, bool urgent = false);
    void Release(ItemPtr item);
    void Admit(Limit& limit);
    void Wake();
    void WakeLatestSleeper();
    void Sleep(Worker& worker, Lock& lock);
    void Run(ItemPtr item, Lock& lock);
    void ReleaseSuccessors(const Item& item);
    void SetFlushing(const Item& item, bool flushing);
    bool HaveRun(uint64 generation, bool asTask) const;
    ItemPtr TakeWhileFlushing();
    /// Returns true if the calling thread runs tasks while it waits in Flush.
    bool RunsTasksInFlush() const;
    map<int64, const Item*> Waiting() const;

    static thread_local const Running* t_Running;

    const unsigned int m_MaxRunningPerName;

    mutable std::mutex m_Lock;
    int64 m_Accepted = 0;
    TaskList m_Ready;
    std::unordered_map<Key, Lane, KeyHash> m_Lanes;
    map<String, Limit> m_Limits;
    list<Generation> m_Generations;

    list<Worker> m_Workers;
    bool m_Stopped = true;
    vector<Worker*> m_Sleeping; // the last one has the warmest caches
    bool m_Waking = false; // a worker was notified and has not resumed yet

    std::condition_variable m_Progress; // notifies threads that wait in Flush
    unsigned int m_Helpers = 0; // how many of those threads can run tasks

    struct {
        uint64 requests = 0;
        uint64 run = 0;
        uint64 skipped = 0;
        uint64 delayed = 0;
    } m_Throttling; // for the report
};

}
