#pragma once

#include <unordered_map>

#include <zelk/guarded.h>

#include "base/host.h"

namespace plonix {

/// Which clients watch which keys. A key is the type of an event or a message, a job ID or an
/// engine ID.
///
/// Thread-safe. Its lock is a leaf.
class Watchers {
public:
    enum class Engines { Include, Skip };

    explicit Watchers(Host& host) : m_Host(host) {}

    void AddWatch(const UID& key, const Client& client);
    void RemoveWatch(const UID& key, const Client& client);
    void RemoveClient(const Client& client);
    void Clear();

    /// Lets a caller skip building a message that nobody would receive.
    bool IsWatched(std::initializer_list<UID> keys) const;

    /// Queues the message for the watchers of each key in turn, so a client that watches two of the
    /// keys receives it twice. May be called under an object lock.
    void Notify(std::initializer_list<UID> keys, const std::shared_ptr<Message>& message,
                Engines engines = Engines::Include) const;

private:
    struct Clients {
        set<UID> engines; // apart, so that skipping them costs nothing on a large farm
        set<UID> others;
    };

    struct Tables {
        std::unordered_map<UID, Clients> byKey;
        map<UID, set<UID>> keysByClient;

        void EraseWatcher(const UID& key, const UID& client);
    };

    Host& m_Host;
    SharedGuarded<Tables> m_Tables;
};

}
