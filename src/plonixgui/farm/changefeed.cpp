#include "farm/changefeed.h"

namespace plonix {

ChangeFeed::Subscription::Subscription(ChangeFeed& feed) : m_Feed(feed)
{
    m_Feed.m_Subscriptions.push_back(this);
}

ChangeFeed::Subscription::~Subscription()
{
    std::erase(m_Feed.m_Subscriptions, this);
}

ChangeFeed::Changes ChangeFeed::Subscription::Take()
{
    Changes changes = std::exchange(m_Changes, {});
    if (m_Feed.m_AddDependents && !changes.ids.empty())
        m_Feed.m_AddDependents(changes.ids);
    return changes;
}

void ChangeFeed::Mark(const UID& id)
{
    for (Subscription* subscription : m_Subscriptions) {
        if (!subscription->m_Changes.all)
            subscription->m_Changes.ids.insert(id);
    }
}

void ChangeFeed::MarkAll()
{
    for (Subscription* subscription : m_Subscriptions)
        subscription->m_Changes = {.all = true, .ids = {}};
}

}
