#pragma once

#include <condition_variable>
#include <mutex>
#include <unordered_map>

#include <zelk/threadpool.h>

namespace zelk {

/// The accepted tasks of the process, for the threads that run them.
///
/// They run in the order in which they were queued, as far as they may. The ready line holds only
/// tasks that may run now, so nobody has to look for one. The others stand in the lane of their
/// identifier, or behind the limit of their name when they are throttled; a task that ends lets the
/// next one through.
class TaskQueue {
public:
    using Task = ThreadPool::Task;

    TaskQueue();

    /// An urgent task comes before all that wait.
    void Add(Task task, const String& name, const UID& id, bool urgent = false);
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
    struct Generation;
    struct Limit;
    struct Lane;

    struct Item {
        int64 number; // its place among all tasks
        Task task;
        String name;
        UID id;
        Limit* limit = nullptr;
        Lane* lane = nullptr;
        Generation* generation = nullptr;
        std::unique_ptr<Item> next;
    };
    // Up to this size malloc takes a block back without a lock, on whatever thread: with eight more
    // bytes the whole pool takes twice as long.
    static_assert(sizeof(Item) <= 120);

    using ItemPtr = std::unique_ptr<Item>;
    using Lock = std::unique_lock<std::mutex>;

    /// Tasks in the order of their numbers.
    class Line {
    public:
        bool Empty() const { return !m_First && m_Late.empty(); }
        void Add(ItemPtr item);
        ItemPtr Take();
        /// The only one of this lane. Takes as many steps as there are tasks.
        ItemPtr Take(const Lane& lane);
        template <class Visitor>
        void ForEach(Visitor visit) const;

    private:
        struct Late {
            int64 number;
            ItemPtr item;
            bool operator<(const Late& other) const { return number > other.number; }
        };

        ItemPtr m_First; // nearly all come to an end of the line
        Item* m_Last = nullptr;
        vector<Late> m_Late; // a heap of the others
    };

    /// The tasks that were accepted between two calls of Flush, and those that they queued.
    struct Generation {
        uint64 number;
        size_t unfinished = 0;
        size_t stalled = 0; // unfinished tasks that are in Flush or behind the key of one that is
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
        bool running = false; // the first
        bool flushing = false; // the first task is in Flush
        Line waiting;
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

    void Accept(ItemPtr item, bool urgent = false);
    void Release(ItemPtr item);
    void Admit(Limit& limit);
    void Wake();
    void Run(ItemPtr item, Lock& lock);
    void Leave(const Item& item);
    void SetFlushing(const Item& item, bool flushing);
    bool HaveRun(uint64 generation, bool asTask) const;
    ItemPtr TakeWhileFlushing();
    /// Whether the calling thread runs tasks while it waits in Flush.
    bool Helps() const;
    map<int64, const Item*> Waiting() const;

    static thread_local const Running* t_Running;

    const unsigned int m_MostOfOneName;

    mutable std::mutex m_Lock;
    int64 m_Accepted = 0;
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
