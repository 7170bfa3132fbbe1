#include "messenger/master/clienttable.h"

#include <plonix/clientmessages.h>
#include <zelk/platform.h>

namespace plonix {

ClientTable::Record ClientTable::Lookup(const UID& id) const
{
    const auto records = m_Records.Lock();
    const auto found = records->find(id);
    return found == records->end() ? Record() : found->second;
}

vector<LinkPtr> ClientTable::Select(const auto& wanted) const
{
    vector<LinkPtr> links;
    const auto records = m_Records.Lock();
    for (const auto& [id, record] : *records) {
        if (wanted(record))
            links.push_back(record.link);
    }
    return links;
}

bool ClientTable::HasAny(const auto& wanted) const
{
    const auto records = m_Records.Lock();
    return std::ranges::any_of(*records, wanted, &Records::value_type::second);
}

bool ClientTable::IsDuplicate(const ClientConnectMsg& client, TimePoint received,
                              Duration timeout) const
{
    const Record record = Lookup(client.ID());
    if (!record.link || record.firstContact <= received)
        return false;
    if (record.firstContact == TimePoint::max() && record.connected <= received - timeout)
        return false;

    // The correction for the client's clock differs from frame to frame.
    const ClientConnectMsg& held = *record.link->Client();
    return held.m_ListenAddress == client.m_ListenAddress
        && held.m_Started.GetOriginalTime() == client.m_Started.GetOriginalTime();
}

LinkPtr ClientTable::Insert(const LinkPtr& link, TimePoint now)
{
    const TimePoint connected = link->IsLocal() ? TimePoint::min() : now;
    const auto records = m_Records.Lock();
    return records->try_emplace(link->Client()->ID(), Record{link, connected, connected})
        .first->second.link;
}

LinkPtr ClientTable::Erase(const ClientConnectMsg& client)
{
    const auto records = m_Records.Lock();
    const auto found = records->find(client.ID());
    if (found == records->end() || found->second.link->Client().get() != &client)
        return nullptr;
    return records->extract(found).mapped().link;
}

vector<LinkPtr> ClientTable::TakeAll()
{
    vector<LinkPtr> links;
    for (const auto& [id, record] : m_Records.Exchange({}))
        links.push_back(record.link);
    return links;
}

LinkPtr ClientTable::RecordContact(const UID& id, TimePoint now)
{
    const auto records = m_Records.Lock();
    const auto found = records->find(id);
    if (found == records->end())
        return nullptr;

    Record& record = found->second;
    if (!record.link->IsLocal()) {
        record.lastContact = now;
        record.firstContact = std::min(record.firstContact, now);
    }
    return record.link;
}

LinkPtr ClientTable::Find(const UID& id) const
{
    return Lookup(id).link;
}

vector<LinkPtr> ClientTable::Find(const set<UID>& ids) const
{
    vector<LinkPtr> links;
    const auto records = m_Records.Lock();
    for (const UID& id : ids) {
        if (const auto found = records->find(id); found != records->end())
            links.push_back(found->second.link);
    }
    return links;
}

vector<LinkPtr> ClientTable::GetAll() const
{
    return Select([](const Record& record) { return !record.link->IsLocal(); });
}

vector<LinkPtr> ClientTable::Expired(TimePoint cutoff) const
{
    return Select([&](const Record& record) { return record.lastContact < cutoff; });
}

bool ClientTable::IsExpired(const ClientLink& link, TimePoint cutoff) const
{
    const Record record = Lookup(link.Client()->ID());
    return record.link.get() == &link && record.lastContact < cutoff;
}

bool ClientTable::IsAlive(const UID& id) const
{
    // A client answers the first message of its welcome, before the products have been sent.
    const Record record = Lookup(id);
    return record.firstContact != TimePoint::max() && record.link->welcomed;
}

bool ClientTable::HasMirrors() const
{
    return HasAny([](const Record& record) {
        return !record.link->IsLocal() && record.link->Client()->ClientType() == k_MasterClient;
    });
}

bool ClientTable::HasRemoteEngine(TimePoint connected, TimePoint contact) const
{
    return HasAny([&](const Record& record) {
        const ClientConnectMsg& client = *record.link->Client();
        return client.ClientType() == k_EngineClient && client.ID() != Platform::GetUniqueSystemID()
            && record.connected <= connected && record.lastContact >= contact;
    });
}

void ClientTable::Report(FILE* file) const
{
    for (const auto& [id, record] : m_Records.Copy()) {
        _DoFTrace(file, "%s  |  Expires: %s   |   Connected: %s   |   %s   |   %zu to send\n",
                  record.link->Client()->DisplayAsString().c_str(),
                  FormatTimePoint(record.lastContact).c_str(),
                  FormatTimePoint(record.connected).c_str(),
                  record.link->IsLocal() ? "closed" : "[OPEN]", record.link->QueueSize());
    }
    _DoFTrace(file, "\n");
}

}
