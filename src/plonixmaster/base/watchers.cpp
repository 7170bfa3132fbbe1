#include "base/watchers.h"

#include <plonix/clientmessages.h>

namespace plonix {

void Watchers::Tables::EraseWatcher(const UID& key, const UID& client)
{
    const auto found = byKey.find(key);
    if (found == byKey.end())
        return;

    Clients& watchers = found->second;
    watchers.engines.erase(client);
    watchers.others.erase(client);
    if (watchers.engines.empty() && watchers.others.empty())
        byKey.erase(found);
}

void Watchers::AddWatch(const UID& key, const Client& client)
{
    const auto tables = m_Tables.Lock();
    Clients& watchers = tables->byKey[key];
    (client->ClientType() == k_EngineClient ? watchers.engines : watchers.others)
        .insert(client->ID());
    tables->keysByClient[client->ID()].insert(key);
}

void Watchers::RemoveWatch(const UID& key, const Client& client)
{
    const auto tables = m_Tables.Lock();
    tables->EraseWatcher(key, client->ID());
    const auto keys = tables->keysByClient.find(client->ID());
    if (keys != tables->keysByClient.end() && keys->second.erase(key) && keys->second.empty())
        tables->keysByClient.erase(keys);
}

void Watchers::RemoveClient(const Client& client)
{
    const auto tables = m_Tables.Lock();
    if (const auto keys = tables->keysByClient.extract(client->ID())) {
        for (const UID& key : keys.mapped())
            tables->EraseWatcher(key, client->ID());
    }
}

void Watchers::Clear()
{
    m_Tables.Exchange({});
}

bool Watchers::IsWatched(std::initializer_list<UID> keys) const
{
    const auto tables = m_Tables.Read();
    return std::ranges::any_of(keys, [&](const UID& key) { return tables->byKey.contains(key); });
}

void Watchers::Notify(std::initializer_list<UID> keys, const std::shared_ptr<Message>& message,
                      Engines engines) const
{
    vector<UID> recipients;
    for (const auto tables = m_Tables.Read(); const UID& key : keys) {
        const auto found = tables->byKey.find(key);
        if (found == tables->byKey.end())
            continue;

        const Clients& watchers = found->second;
        recipients.insert(recipients.end(), watchers.others.begin(), watchers.others.end());
        if (engines == Engines::Include)
            recipients.insert(recipients.end(), watchers.engines.begin(), watchers.engines.end());
    }

    for (const UID& id : recipients)
        m_Host.SendToClient(id, message);
}

}
