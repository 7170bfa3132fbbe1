#pragma once

#include <plonix/saver.h>
#include <zelk/guarded.h>
#include <zelk/lock.h>

#include "base/host.h"
#include "store/database.h"

namespace plonix {

class Masters;
class Watchers;

/// The names of the pools, and their file.
///
/// Thread-safe. Its lock is an object lock: changes are relayed and announced under it.
class Pools : public Store {
public:
    Pools(const Database& database, Masters& masters, Watchers& watchers);

    /// Adds or renames a pool.
    void Insert(const UID& id, const String& name);
    void Erase(const UID& id);

    bool Has(const UID& id) const;
    /// Returns the lowest ID with exactly this name, or the null ID.
    UID Find(const String& name) const;
    /// Returns the ID as a string for an unknown pool.
    String Get(const UID& id) const;
    map<UID, String> GetAll() const;
    /// Sends one message with every pool.
    void SendAll(Host& host, const Client& client) const;

    void Load() override;
    bool Flush() override;
    void Clear() override;
    void BeginFullUpdate() override;
    void EndFullUpdate() override;
    void AbandonFullUpdate() override;

private:
    using Names = map<UID, String>;

    Path FilePath() const;
    Names ReadFile() const;
    void WriteFile() const;
    void MarkDirty();

    const Database& m_Database;
    Masters& m_Masters;
    Watchers& m_Watchers;
    mutable CommonMutex<> m_ObjectLock;
    Guarded<Names> m_Names; // a leaf, so that names can be looked up under any lock
    std::atomic<bool> m_InFullUpdate = false; // the file keeps the old list until it ends
    Saver m_Saver; // last, so that its thread ends first
};

}
