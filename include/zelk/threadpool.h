#pragma once

#include <functional>

#include <zelk/uid.h>

namespace zelk {

/// The process-wide pool for short tasks, with one thread per processor.
///
/// Tasks with the same ID run one at a time, in the order they were queued. Tasks with different
/// IDs or with UID::Null run concurrently. Every accepted task runs, even during shutdown. An
/// exception from a task is logged and otherwise ignored.
///
/// Thread-safe.
namespace ThreadPool {

using Task = std::function<void()>;

/// Starts the threads unless they are running. Tasks that were queued earlier run now.
void Initialize();
/// Returns true while the pool's threads are running.
bool IsReady();

void Enqueue(Task task, const String& name, const UID& id = UID::Null);
/// Queues the task ahead of all waiting tasks.
void PriorityQueue(Task task, const String& name, const UID& id = UID::Null);

/// Queues work that is requested often, such as saving an object. Returns false and drops the task
/// if one with the same name and ID is already waiting. Tasks with the same name use at most three
/// quarters of the processors.
bool ThrottleQueue(Task task, const String& name, const UID& id);

/// Blocks until all tasks accepted so far have run, including the tasks that they queue. If the
/// pool has no threads, runs them on the calling thread.
///
/// When called from a task, does not wait for tasks that are in Flush themselves, nor for the tasks
/// queued behind their IDs.
void Flush();

}

}
