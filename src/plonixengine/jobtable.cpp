#include "jobtable.h"

#include <plonix/job.h>

namespace plonix {

// A job's destructor takes other locks, so the jobs that are removed outlive the table's lock.

std::shared_ptr<std::atomic<bool>> JobTable::Store(std::shared_ptr<Job> job)
{
    const UID id = job->ID();
    return m_Jobs.With([&](auto& jobs) {
        Entry& entry = jobs[id];
        entry.job.swap(job);
        return entry.firstWorkDone;
    });
}

void JobTable::Erase(const UID& id)
{
    const auto erased = m_Jobs.Lock()->extract(id);
}

std::shared_ptr<Job> JobTable::Find(const UID& id) const
{
    const auto jobs = m_Jobs.Lock();
    const auto entry = jobs->find(id);
    return entry == jobs->end() ? nullptr : entry->second.job;
}

vector<UID> JobTable::IDs() const
{
    vector<UID> ids;
    const auto jobs = m_Jobs.Lock();
    for (const auto& [id, entry] : *jobs)
        ids.push_back(id);
    return ids;
}

}
