#pragma once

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
    /// Adds or replaces the job. Returns true if it is new.
    bool Store(std::shared_ptr<Job> job);
    void Erase(const UID& id);

    /// Returns null for an unknown ID.
    std::shared_ptr<Job> Find(const UID& id) const;
    vector<UID> IDs() const;

private:
    Guarded<map<UID, std::shared_ptr<Job>>> m_Jobs;
};

}
