#pragma once

#include <map>
#include <optional>

#include <plonix/clock.h>
#include <zelk/guarded.h>
#include <zelk/uid.h>

namespace plonix {

using namespace zelk;

/// The units that engines were running when they went offline. They wait here for their engine to
/// return, until "LostWorkTimeout" has passed.
///
/// Thread-safe. Its lock is a leaf.
class LostWorkMap {
public:
    struct Entry {
        UID engine;
        String engineName;
        set<UID> units;
    };

    /// Does nothing if there are no units.
    void Insert(Entry entry, TimePoint now);
    /// Removes the engine's entries, and returns their units that are not among `reported`.
    set<UID> TakeMissingWork(const UID& engine, const String& engineName, const set<UID>& reported);
    /// Removes and returns the oldest entry that was inserted before `cutoff`.
    std::optional<Entry> Pop(TimePoint cutoff);
    void Clear();

private:
    Guarded<std::multimap<TimePoint, Entry>> m_ByTimeOfLoss;
};

}
