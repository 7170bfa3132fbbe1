#pragma once

#include <atomic>
#include <memory>

#include <zelk/guarded.h>
#include <zelk/uid.h>

namespace plonix {
using namespace zelk;

class Job;

/// The worker's copies of the unfinished jobs of which it has received work.
///
/// A stored job is never changed, only replaced, so any thread may read it. Thread-safe.
class JobTable {
public:
    /// Adds or replaces the job. Returns whether the worker's "First Work" command has succeeded for
    /// it, which the caller keeps up to date. That is false for a new job.
    std::shared_ptr<std::atomic<bool>> Store(std::shared_ptr<Job> job);
    void Erase(const UID& id);

    /// Returns null for an unknown ID.
    std::shared_ptr<Job> Find(const UID& id) const;
    vector<UID> IDs() const;

private:
    struct Entry {
        std::shared_ptr<Job> job;
        std::shared_ptr<std::atomic<bool>> firstWorkDone = std::make_shared<std::atomic<bool>>();
    };

    Guarded<map<UID, Entry>> m_Jobs;
};

}
