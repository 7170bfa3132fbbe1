#pragma once

#include <concepts>
#include <cstdio>

#include <plonix/saver.h>

#include "base/clientengine.h"
#include "store/database.h"

namespace plonix {

class Masters;

/// The records of all engines that the master knows, online or not, and their files.
///
/// Thread-safe. The collection's lock is a leaf. Triggers no events and notifies no clients.
class Engines : public Store {
public:
    enum class Change {
        Settings,
        /// One element was appended to the history, in the same hold of the object lock. Only that
        /// element is relayed, and the file is written with a delay.
        HistoryOnly,
    };

    Engines(const Database& database, Masters& masters);

    /// Returns the live record, or null.
    std::shared_ptr<ClientEngine> Find(const UID& id) const;
    /// In ascending order of ID.
    vector<std::shared_ptr<ClientEngine>> GetAllEngines() const;
    /// The order of dispatch: descending priority, then ascending ID. Cached.
    std::shared_ptr<const vector<std::shared_ptr<ClientEngine>>> GetIndex() const;
    /// The engines that were stored as online when they were loaded, and have not connected since.
    vector<std::shared_ptr<ClientEngine>> AwaitedEngines() const;

    /// Returns the record with the engine's ID and true, after adding it, if there was none. A new
    /// record is offline; call Save.
    std::pair<std::shared_ptr<ClientEngine>, bool> FindOrInsert(const Engine& engine);
    /// Adds or updates a record as the primary sent it. Booked units stay.
    void InsertFromPrimary(const std::shared_ptr<ClientEngine>& engine);
    /// The way to change a record: runs `change` under the object lock, and then saves the record
    /// unless it has returned false. Returns whether the record was saved.
    bool Edit(const std::shared_ptr<ClientEngine>& engine,
              std::invocable<ClientEngine&> auto change, Change kind = Change::Settings)
    {
        const auto lock = engine->Lock();
        if constexpr (std::same_as<decltype(change(*engine)), bool>) {
            if (!change(*engine))
                return false;
        } else {
            change(*engine);
        }
        Save(engine, kind);
        return true;
    }
    /// Relays the record as it is and marks it for saving.
    void Save(const std::shared_ptr<ClientEngine>& engine, Change change = Change::Settings);
    /// Relays the erasure. Returns false, and does nothing, if the engine is unknown or online.
    [[nodiscard]] bool Erase(const UID& id);

    // Both remove from every record what now equals the default, and save those that changed.

    void EngineDefaultChanged();
    void EngineDefaultOptionChanged(const UID& type, const OptionMap& defaults);

    void Load() override;
    bool Flush() override;
    void Clear() override;
    void BeginFullUpdate() override;
    void EndFullUpdate() override;
    void AbandonFullUpdate() override;

    void ReportStatistics(FILE* out) const;

private:
    using Record = std::shared_ptr<ClientEngine>;

    struct Entry {
        Record record;
        signed char priority;
    };

    struct Table {
        map<UID, Entry> entries;
        set<UID> awaited;
        mutable std::shared_ptr<const vector<Record>> index; // null while it is out of date
    };

    std::pair<Record, bool> InsertIfAbsent(const Record& engine);
    bool UpdateEntry(const Record& engine);
    void LoadFile(const Path& file);
    void WriteFile(const UID& id) const;

    const Database& m_Database;
    Masters& m_Masters;
    Stash m_Stash;
    SharedGuarded<Table> m_Table;
    Saver m_Saver; // last, so that its thread ends first
};

}
