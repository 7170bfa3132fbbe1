#pragma once

#include <condition_variable>
#include <mutex>
#include <unordered_map>

#include <zelk/threadpool.h>

namespace zelk {

/// The accepted tasks of the process, for the threads that run them.
///
/// The ready list holds only tasks that may run now, so nobody has to look for one. The others
/// stand in the lane of their identifier, or behind the limit of their name when they are
/// throttled; a task that ends lets the next one through.
class TaskQueue {
public:
    using Task = ThreadPool::Task;

    TaskQueue();

    void Add(Task task, const String& name, const UID& id);
    /// Before all that wait.
    void AddFirst(Task task, const String& name, const UID& id);
    /// False when an equal one waits.
    bool AddThrottled(Task task, const String& name, const UID& id);

    /// Threads are going to work.
    void Open();
    /// Runs tasks on the calling thread until Stop.
    void Work();
    void Stop();

    /// Waits for the tasks that were accepted so far, and for what they queue, but not for a task
    /// that calls this. Runs them here when no other thread can.
    void Flush();

    void Report(FILE* file) const;

private:
    struct Item;
    using Items = list<Item>;
    using Lock = std::unique_lock<std::mutex>;

    /// The tasks that were accepted between two calls of Flush, and those that they queued.
    struct Generation {
        uint64 number;
        size_t unfinished = 0;
        size_t flushing = 0; // how many of them wait in Flush
    };

    /// The throttled tasks of one name.
    struct Limit {
        unsigned int admitted = 0;
        Items waiting;
    };

    /// The tasks of one identifier, for as long as there is one. The first stands elsewhere.
    struct Lane {
        bool running = false;
        Items waiting;
    };

    struct Key {
        UID id;
        const Limit* limit; // throttled tasks have lanes of their own
        bool operator==(const Key&) const = default;
    };
    struct KeyHash {
        size_t operator()(const Key& key) const;
    };

    struct Item {
        Task task;
        String name;
        UID id;
        Limit* limit = nullptr;
        Lane* lane = nullptr;
        Generation* generation = nullptr;
        bool guest = false; // runs in the place of a task that waits in Flush
    };

    struct Worker {
        String name;
        bool working = false;
        unsigned long tasks = 0;
    };

    static constexpr size_t k_MostSpare = 1000;

    static Items TakeFirst(Items& items);

    // All these are called under the lock. Run lets it go while the task runs.

    Items Accept(Task& task, const String& name, const UID& id);
    void EnterLane(Items one);
    void EnterLimit(Items one);
    void Admit(Limit& limit);
    void MakeReady(Items one);
    void WakeWorker();
    void Run(Items one, Lock& lock);
    void Leave(const Item& item);
    void CountAsDone(Generation& generation);
    bool HaveRun(uint64 generation, const Item* caller) const;
    Items TakeFor(const Item* caller);
    /// Whether a thread that waits in Flush runs tasks meanwhile.
    bool Helps(const Item* caller) const;
    template <class Visitor>
    void VisitWaiting(Visitor visit) const;

    /// The innermost task of the calling thread.
    static thread_local Item* t_Running;

    const unsigned int m_MostOfOneName;

    mutable std::mutex m_Lock;
    Items m_Ready;
    Items m_Spare; // for tasks to come: memory that changes threads is dear
    std::unordered_map<Key, Lane, KeyHash> m_Lanes;
    map<String, Limit> m_Limits;
    list<Generation> m_Generations;

    list<Worker> m_Workers;
    bool m_Stopped = true;
    std::condition_variable m_Wake;
    unsigned int m_Sleeping = 0;
    bool m_Waking = false; // a worker was woken and isn't up yet

    std::condition_variable m_Progress; // for those who wait in Flush
    unsigned int m_Helpers = 0; // those of them who run tasks

    struct {
        uint64 requests = 0;
        uint64 run = 0;
        uint64 skipped = 0;
        uint64 delayed = 0;
    } m_Throttling; // for the report
};

}
