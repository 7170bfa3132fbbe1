#pragma once

#include <chrono>
#include <cstdio>
#include <memory>

#include <zelk/guarded.h>
#include <zelk/time.h>
#include <zelk/uid.h>

namespace plonix {
using namespace zelk;

class ClientConnectMsg;

/// The master's table of connected clients, with the time at which each was last heard from.
///
/// Thread-safe. Never sends, logs or calls out while it holds its lock. Programs reach the master's
/// table through MasterMessenger.
class Clients {
public:
    using Client = std::shared_ptr<ClientConnectMsg>;
    using TimePoint = std::chrono::steady_clock::time_point;

    /// A thread-safe set of IDs that are each taken once.
    class ToRead {
    public:
        void Push(const UID& id) { m_IDs.Lock()->insert(id); }
        /// Removes the ID. Returns whether it was in the set.
        [[nodiscard]] bool Take(const UID& id) { return m_IDs.Lock()->erase(id) > 0; }

    private:
        Guarded<set<UID>> m_IDs;
    };

    /// Returns whether `client` repeats the request of a connection that was made after `cutoff` and
    /// has sent nothing since.
    bool IsDuplicate(const ClientConnectMsg& client, TimePoint cutoff) const;
    /// Returns the connection that had the same ID, if any.
    Client Insert(const Client& client, TimePoint now);
    /// Adds the master's own pseudo-client, which always counts as expired, unless its ID is taken.
    /// Returns the client that the table then holds.
    Client InsertLocal(const Client& client);
    /// Returns false if the record of the client's ID is missing or holds another connection.
    bool Erase(const Client& client);
    vector<Client> TakeAll();

    /// Marks the client as alive and returns it; null for an unknown ID.
    Client RecordContact(const UID& id, TimePoint now);

    // Lists are ordered by ID.

    Client Find(const UID& id) const;
    vector<Client> Find(const set<UID>& ids) const;
    /// Omits the pseudo-client.
    vector<Client> GetAll() const;
    /// The clients that were last heard from before `cutoff`.
    vector<Client> Expired(TimePoint cutoff) const;
    /// False if the table no longer holds this connection.
    bool IsExpired(const Client& client, TimePoint cutoff) const;
    bool IsAlive(const UID& id) const;
    uint64 Count() const;

    void Report(FILE* file) const;

private:
    struct Record {
        Client client;
        TimePoint connected = TimePoint::min();
        TimePoint lastContact = TimePoint::min();
        bool alive = false;
        bool local = false;
    };

    Guarded<map<UID, Record>> m_Records;
};

}
