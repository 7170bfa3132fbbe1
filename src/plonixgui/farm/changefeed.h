#pragma once

#include <unordered_set>

#include <zelk/uid.h>

namespace plonix {
using namespace zelk;

/// Tells lists which records of a collection have changed. For the GUI thread only.
class ChangeFeed {
public:
    struct Changes {
        bool all = false; ///< Every record may have changed. `ids` is then empty.
        std::unordered_set<UID> ids; ///< Also of records that no longer exist.

        bool Empty() const { return !all && ids.empty(); }
    };

    /// Collects the changes for one list, from its construction on.
    class Subscription {
    public:
        explicit Subscription(ChangeFeed& feed);
        ~Subscription();
        Subscription(const Subscription&) = delete;
        Subscription& operator=(const Subscription&) = delete;

        bool Empty() const { return m_Changes.Empty(); }
        /// Returns what has changed since the last call.
        Changes Take() { return std::exchange(m_Changes, {}); }

    private:
        friend class ChangeFeed;

        ChangeFeed& m_Feed;
        Changes m_Changes;
    };

    void Mark(const UID& id);
    void MarkAll();

private:
    vector<Subscription*> m_Subscriptions;
};

}
