#pragma once

#include <functional>
#include <limits>
#include <unordered_set>
#include <utility>

#include <zelk/uid.h>

namespace plonix {
using namespace zelk;

/// Tells lists which records of a collection have changed. For the GUI thread only.
class ChangeFeed {
public:
    using IDs = std::unordered_set<UID>;

    struct Changes {
        bool all = false; ///< Every record may have changed. `ids` is then empty.
        IDs ids; ///< Also of records that no longer exist.
        IDs dependents; ///< Other records, which show values of the changed ones.

        bool Empty() const { return !all && ids.empty(); }
    };

    /// Collects the changes for one list, from its construction on.
    class Subscription {
    public:
        /// `onMark` is called for each ID that Mark receives.
        explicit Subscription(ChangeFeed& feed, std::function<void(const UID&)> onMark = {});
        ~Subscription();
        Subscription(const Subscription&) = delete;
        Subscription& operator=(const Subscription&) = delete;

        bool Empty() const { return m_Changes.Empty(); }
        /// Returns what has changed since the last call, but only `limit` of the IDs. The others
        /// stay for the next call.
        Changes Take(size_t limit = std::numeric_limits<size_t>::max());

    private:
        friend class ChangeFeed;

        void Add(const UID& id);

        ChangeFeed& m_Feed;
        const std::function<void(const UID&)> m_OnMark;
        Changes m_Changes;
    };

    /// `findDependents` returns the records that show values of the marked ones. It is called once
    /// for all changes that a subscription takes.
    explicit ChangeFeed(std::function<IDs(const IDs&)> findDependents = {})
        : m_FindDependents(std::move(findDependents))
    {
    }

    /// Mark a record before its collection releases it, so that lists can keep it for a moment.
    void Mark(const UID& id);
    void MarkAll();

private:
    std::function<IDs(const IDs&)> m_FindDependents;
    vector<Subscription*> m_Subscriptions;
};

}
