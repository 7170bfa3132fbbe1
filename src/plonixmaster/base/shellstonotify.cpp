#include "base/shellstonotify.h"

#include <plonix/clientmessages.h>

namespace plonix {

void ShellsToNotify::Tables::EraseWatcher(const UID& key, const UID& client)
{
    const auto watchers = byKey.find(key);
    if (watchers == byKey.end())
        return;

    watchers->second.engines.erase(client);
    watchers->second.others.erase(client);
    if (watchers->second.engines.empty() && watchers->second.others.empty())
        byKey.erase(watchers);
}

void ShellsToNotify::AddWatch(const UID& key, const Client& client)
{
    const auto tables = m_Tables.Lock();
    Watchers& watchers = tables->byKey[key];
    (client->ClientType() == k_EngineClient ? watchers.engines : watchers.others)
        .insert(client->ID());
    tables->keysByClient[client->ID()].insert(key);
}

void ShellsToNotify::RemoveWatch(const UID& key, const Client& client)
{
    const auto tables = m_Tables.Lock();
    tables->EraseWatcher(key, client->ID());
    const auto keys = tables->keysByClient.find(client->ID());
    if (keys != tables->keysByClient.end() && keys->second.erase(key) && keys->second.empty())
        tables->keysByClient.erase(keys);
}

void ShellsToNotify::RemoveClient(const Client& client)
{
    const auto tables = m_Tables.Lock();
    if (const auto keys = tables->keysByClient.extract(client->ID())) {
        for (const UID& key : keys.mapped())
            tables->EraseWatcher(key, client->ID());
    }
}

void ShellsToNotify::Clear()
{
    m_Tables.Exchange({});
}

bool ShellsToNotify::IsWatched(std::initializer_list<UID> keys) const
{
    const auto tables = m_Tables.Read();
    return std::ranges::any_of(keys, [&](const UID& key) { return tables->byKey.contains(key); });
}

void ShellsToNotify::DoNotify(std::initializer_list<UID> keys,
                              const std::shared_ptr<Message>& message, Engines engines) const
{
    vector<UID> recipients;
    for (const auto tables = m_Tables.Read(); const UID& key : keys) {
        const auto found = tables->byKey.find(key);
        if (found == tables->byKey.end())
            continue;

        const Watchers& watchers = found->second;
        recipients.insert(recipients.end(), watchers.others.begin(), watchers.others.end());
        if (engines == Engines::Include)
            recipients.insert(recipients.end(), watchers.engines.begin(), watchers.engines.end());
    }

    for (const UID& id : recipients)
        m_Host.SendToClient(id, message);
}

}
