#pragma once

#include <cstdio>

#include "messenger/master/clientlink.h"

namespace plonix {

/// The master's connected clients, with the time at which each was last heard from.
///
/// Thread-safe. Never sends, logs or calls out while it holds its lock.
class ClientTable {
public:
    /// Returns whether `client` repeats the request of a connection that, at the time `received`,
    /// had sent nothing, and either was younger than `timeout` or has made contact since. Such
    /// contact shows that the client has accepted the first answer, and is using that connection.
    bool IsDuplicate(const ClientConnectMsg& client, TimePoint received, Duration timeout) const;
    /// Adds the link unless its ID is taken, and returns the one that the table then holds. The
    /// master's own link always counts as expired.
    LinkPtr Insert(const LinkPtr& link, TimePoint now);
    /// Returns the removed link; null if the ID is unknown or belongs to another connection.
    LinkPtr Erase(const ClientConnectMsg& client);
    vector<LinkPtr> TakeAll();

    /// Marks the client as alive and returns its link; null for an unknown ID.
    LinkPtr RecordContact(const UID& id, TimePoint now);

    // Lists are ordered by ID.

    LinkPtr Find(const UID& id) const;
    vector<LinkPtr> Find(const set<UID>& ids) const;
    /// Omits the master's own link.
    vector<LinkPtr> GetAll() const;
    /// The clients that were last heard from before `cutoff`.
    vector<LinkPtr> Expired(TimePoint cutoff) const;
    /// False if the table no longer holds this link.
    bool IsExpired(const ClientLink& link, TimePoint cutoff) const;
    bool IsAlive(const UID& id) const;
    bool HasMirrors() const;
    /// Whether an engine of another machine connected before `connected`, and was heard from since
    /// `contact`.
    bool HasRemoteEngine(TimePoint connected, TimePoint contact) const;
    size_t Count() const { return m_Records.Lock()->size(); }

    void Report(FILE* file) const;

private:
    struct Record {
        LinkPtr link;
        TimePoint connected = TimePoint::min();
        TimePoint lastContact = TimePoint::min();
        TimePoint firstContact = TimePoint::max();
    };

    /// Has a null link if the ID is unknown.
    Record Lookup(const UID& id) const;
    vector<LinkPtr> Select(const auto& wanted) const;
    bool HasAny(const auto& wanted) const;

    using Records = map<UID, Record>;
    Guarded<Records> m_Records;
};

}
