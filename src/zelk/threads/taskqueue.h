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
    struct Lane;
    using ItemPtr = std::unique_ptr<Item>;
    using Lock = std::unique_lock<std::mutex>;

    /// Tasks, one behind the other.
    class Line {
    public:
        bool Empty() const { return !m_First; }
        const Item* First() const { return m_First.get(); }
        void Add(ItemPtr item);
        void AddFirst(ItemPtr item);
        /// The first one of all or of a lane.
        ItemPtr Take(const Lane* lane = nullptr);

    private:
        ItemPtr m_First;
        Item* m_Last = nullptr;
    };

    /// The tasks that were accepted between two calls of Flush, and those that they queued.
    struct Generation {
        uint64 number;
        size_t unfinished = 0;
        size_t flushing = 0; // how many of them wait in Flush
    };

    /// The throttled tasks of one name.
    struct Limit {
        unsigned int admitted = 0;
        Line waiting;
    };

    struct Key {
        UID id;
        const Limit* limit; // throttled tasks have lanes of their own
        bool operator==(const Key&) const = default;
    };
    struct KeyHash {
        size_t operator()(const Key& key) const;
    };

    /// The tasks of one identifier, for as long as there is one. The first stands elsewhere.
    struct Lane {
        bool running = false;
        Line waiting;
    };

    struct Item {
        Task task;
        String name;
        UID id;
        Limit* limit = nullptr;
        Lane* lane = nullptr;
        Generation* generation = nullptr;
        ItemPtr next;
        bool guest = false; // runs in the place of a task that waits in Flush
    };

    /// A task that runs on the calling thread, and the one that runs it while it waits in Flush.
    struct Running {
        Item& item;
        const Running* outer;
    };

    struct Worker {
        String name;
        bool working = false;
        unsigned long tasks = 0;
    };

    // These are called under the lock. Run lets it go while the task runs.

    void Accept(Item& item);
    void EnterLane(ItemPtr item);
    void EnterLimit(ItemPtr item);
    void Admit(Limit& limit);
    void Wake();
    void Run(ItemPtr item, Lock& lock);
    void Leave(const Item& item);
    void CountAsDone(Generation& generation);
    bool HaveRun(uint64 generation, bool asTask) const;
    ItemPtr TakeWhileFlushing();
    /// Whether the calling thread runs tasks while it waits in Flush.
    bool Helps() const;
    template <class Visitor>
    void VisitWaiting(Visitor visit) const;

    static thread_local const Running* t_Running;

    const unsigned int m_MostOfOneName;

    mutable std::mutex m_Lock;
    Line m_Ready;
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
