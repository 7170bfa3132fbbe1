#include "farm/changefeed.h"

namespace plonix {

ChangeFeed::Subscription::Subscription(ChangeFeed& feed, std::function<void(const UID&)> onMark)
    : m_Feed(feed),
      m_OnMark(std::move(onMark))
{
    m_Feed.m_Subscriptions.push_back(this);
}

ChangeFeed::Subscription::~Subscription()
{
    std::erase(m_Feed.m_Subscriptions, this);
}

ChangeFeed::Changes ChangeFeed::Subscription::Take(size_t limit)
{
    Changes changes = std::exchange(m_Changes, {});
    while (changes.ids.size() > limit)
        m_Changes.ids.insert(changes.ids.extract(changes.ids.begin()));
    if (m_Feed.m_FindDependents && !changes.ids.empty())
        changes.dependents = m_Feed.m_FindDependents(changes.ids);
    return changes;
}

void ChangeFeed::Subscription::Add(const UID& id)
{
    // A list can stay hidden for months while units of work come and go. Visible lists fall behind
    // while the jobs of a large farm arrive, and reading all records again would block the window.
    constexpr size_t k_MaxIDs = 60'000;

    if (m_OnMark)
        m_OnMark(id);
    if (m_Changes.all)
        return;
    m_Changes.ids.insert(id);
    if (m_Changes.ids.size() > k_MaxIDs)
        m_Changes = {.all = true, .ids = {}, .dependents = {}};
}

void ChangeFeed::Mark(const UID& id)
{
    for (Subscription* subscription : m_Subscriptions)
        subscription->Add(id);
}

void ChangeFeed::MarkAll()
{
    for (Subscription* subscription : m_Subscriptions)
        subscription->m_Changes = {.all = true, .ids = {}, .dependents = {}};
}

}
