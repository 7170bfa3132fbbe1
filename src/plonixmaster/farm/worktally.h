#pragma once

#include <unordered_map>

#include <zelk/uid.h>

namespace plonix {

using namespace zelk;

/// Counts the units of work under each key, in total and for each engine. Keeps no zero counts.
///
/// Not thread-safe.
template <class Key>
class WorkTally {
public:
    void Add(const Key& key, const UID& engine, int change)
    {
        Counts& counts = m_Counts[key];
        if ((counts.byEngine[engine] += change) == 0)
            counts.byEngine.erase(engine);
        if ((counts.units += change) == 0)
            m_Counts.erase(key);
    }

    /// Without an engine, counts the units. With one, counts the other engines that have any.
    uint64 Count(const Key& key, const UID& engine) const
    {
        const auto found = m_Counts.find(key);
        if (found == m_Counts.end())
            return 0;

        const Counts& counts = found->second;
        return engine ? counts.byEngine.size() - counts.byEngine.count(engine) : counts.units;
    }

    size_t KeyCount() const { return m_Counts.size(); }

private:
    struct Counts {
        int64 units = 0;
        std::unordered_map<UID, int64> byEngine;
    };

    map<Key, Counts> m_Counts;
};

}
