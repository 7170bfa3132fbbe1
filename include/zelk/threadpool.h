#pragma once

#include <functional>

#include <zelk/uid.h>

namespace zelk {

/// The process's task pool: short pieces of work on as many threads as there are processors.
///
/// Tasks with the same identifier run in the order in which they were queued and never at the same
/// time; tasks with different ones, or with UID::Null, run side by side. Every accepted task runs,
/// also at the program's end. A task's exception is logged and goes no further.
namespace ThreadPool {

using Task = std::function<void()>;

/// Starts the threads; once they run it does nothing. Tasks queued before wait for it.
void Initialize();
/// True while the pool's threads run.
bool IsReady();

void Enqueue(Task task, const String& name, const UID& id = UID::Null);
/// Puts the task before all that wait.
void PriorityQueue(Task task, const String& name, const UID& id = UID::Null);

/// For work that is often asked for, such as saving an object: false, and the task dropped,
/// while one with the same name and identifier still waits. Tasks of one name never take more
/// than three quarters of the processors.
bool ThrottleQueue(Task task, const String& name, const UID& id);

/// Waits until all accepted tasks have run, and those that they queued; the calling task
/// doesn't wait for itself. Without pool threads the caller runs them.
void Flush();

}

}
