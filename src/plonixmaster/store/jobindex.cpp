#include "store/jobindex.h"

#include "store/jobentry.h"

namespace plonix {

void JobIndex::Insert(const Entry& entry)
{
    m_Jobs.Lock()->emplace(entry->ID(), entry);
}

void JobIndex::Erase(const UID& job)
{
    // Destroying a job takes other locks, so the node outlives ours.
    const auto node = m_Jobs.Lock()->extract(job);
}

vector<JobIndex::Entry> JobIndex::Clear()
{
    vector<Entry> entries;
    for (auto& [id, entry] : m_Jobs.Exchange({}))
        entries.push_back(std::move(entry));
    m_Lists.Exchange({});
    m_PerEngine.Exchange({});
    m_Units.Exchange({});
    return entries;
}

JobIndex::Entry JobIndex::Find(const UID& job) const
{
    const auto jobs = m_Jobs.Lock();
    const auto found = jobs->find(job);
    return found == jobs->end() ? nullptr : found->second;
}

vector<JobIndex::Entry> JobIndex::GetAll() const
{
    vector<Entry> entries;
    m_Jobs.With([&](const auto& jobs) {
        entries.reserve(jobs.size());
        for (const auto& [id, entry] : jobs)
            entries.push_back(entry);
    });
    std::ranges::sort(entries, {}, &JobEntry::ID);
    return entries;
}

void JobIndex::Move(const Entry& entry, const std::optional<Key>& from,
                    const std::optional<Key>& to)
{
    const auto lists = m_Lists.Lock();
    if (const auto list = from ? lists->find(*from) : lists->end(); list != lists->end()) {
        list->second.erase(entry->ID());
        if (list->second.empty())
            lists->erase(list);
    }
    if (to)
        (*lists)[*to].emplace(entry->ID(), entry);
}

vector<std::shared_ptr<const JobEntry>> JobIndex::GetListed(const UID& pool, int queue) const
{
    vector<std::shared_ptr<const JobEntry>> entries;
    const auto lists = m_Lists.Lock();
    const auto end = lists->upper_bound({queue, pool});
    auto list = lists->lower_bound({queue, pool == UID::Full ? UID::Null : pool});
    for (; list != end; ++list) {
        for (const auto& [id, entry] : list->second)
            entries.push_back(entry);
    }
    return entries;
}

void JobIndex::SetPerEngine(const UID& job, bool listed)
{
    if (listed)
        m_PerEngine.Lock()->insert(job);
    else
        m_PerEngine.Lock()->erase(job);
}

vector<UID> JobIndex::GetPerEngine() const
{
    const auto jobs = m_PerEngine.Lock();
    return {jobs->begin(), jobs->end()};
}

void JobIndex::AddUnit(const UID& unit, const UID& job)
{
    const auto units = m_Units.Lock();
    if (units->parentOf.emplace(unit, job).second)
        units->unitsOf[job].push_back(unit);
}

void JobIndex::EraseUnitsOf(const UID& job)
{
    const auto units = m_Units.Lock();
    if (const auto node = units->unitsOf.extract(job)) {
        for (const UID& unit : node.mapped())
            units->parentOf.erase(unit);
    }
}

UID JobIndex::GetParent(const UID& unit) const
{
    const auto units = m_Units.Lock();
    const auto found = units->parentOf.find(unit);
    return found == units->parentOf.end() ? UID::Null : found->second;
}

}
