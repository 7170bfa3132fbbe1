#pragma once

#include <chrono>
#include <functional>
#include <memory>

#include <zelk/uid.h>

namespace plonix {
using namespace zelk;

/// Writes changed objects to disk on a thread of its own.
///
/// Only IDs are queued. An object's state is read when its turn comes, so many changes cost one
/// write and a file never goes back to an older state. All operations on one ID exclude each other.
///
/// Thread-safe. Callbacks run without the saver's lock and may call MarkDirty and Post; calling
/// another member from a callback can deadlock.
class Saver {
public:
    using Delay = std::chrono::milliseconds;
    using Task = std::function<void()>;

    /// Reads the object's current state and writes it with ReplaceFile. Does nothing if the object
    /// no longer exists. Throws on failure. May run concurrently for different IDs.
    using Write = std::function<void(const UID& id)>;

    /// `name` identifies the thread and appears in log lines.
    Saver(const String& name, Write write, Delay retryDelay = std::chrono::seconds(1));
    /// Flushes, then stops the thread.
    ~Saver();

    /// Schedules a save within `delay`; an earlier deadline for the same ID stays. A failed save is
    /// logged and retried. Never blocks, so it may be called under an object's lock.
    void MarkDirty(const UID& id, Delay delay = {});

    /// Saves on the calling thread. Returns false if the write failed; it is then retried later.
    [[nodiscard]] bool SaveNow(const UID& id);

    /// Queues an operation on the object's files, such as archiving or deleting them. Tasks run
    /// once, in order and within their `delay`, on the saver's thread; exceptions are logged. Never
    /// blocks.
    void Post(const UID& id, Task task, Delay delay = {});

    /// Runs `task` on the calling thread while nothing else uses the object's files. Exceptions
    /// propagate.
    void RunExclusive(const UID& id, const Task& task);

    /// Runs the posted tasks and tries every dirty ID once, whatever its delay. Returns false if a
    /// save failed; that ID stays dirty.
    bool Flush();

    /// Drops the scheduled saves and retries, and waits for the save in progress on the saver's
    /// thread and for the posted tasks. Returns the IDs that were not saved.
    set<UID> Discard();

private:
    class SaveThread;

    const std::unique_ptr<SaveThread> m_Thread;
};

}
