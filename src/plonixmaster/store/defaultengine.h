#pragma once

#include <plonix/saver.h>
#include <plonix/stringhelpers.h>
#include <zelk/guarded.h>

#include "store/database.h"

namespace plonix {

class CommonEngine;

/// The file with the settings that engines inherit and their default options for each product.
///
/// Thread-safe.
class DefaultEngine : public Store {
public:
    explicit DefaultEngine(const Database& database);

    map<UID, OptionMap> ProductDefaults() const;

    /// Queues a save of the settings that the default engine has by then.
    void SaveSettings();
    /// Replaces the product's default options, and queues their save.
    void SaveProductDefaults(const UID& type, const OptionMap& options);

    void Load() override;
    void Flush() override;
    void Clear() override;
    void EndFullUpdate() override;

private:
    struct State {
        map<UID, OptionMap> productDefaults;
        // A save replaces only the sections that were changed since the load.
        set<UID> changedProducts;
        bool changedSettings = false;
    };

    Path FilePath() const;
    void ReadFile(CommonEngine& engine);
    void ApplyProductSection(const UID& type, const OptionMap& section);
    void WriteFile() const;
    void MarkDirty();

    const Database& m_Database;
    Guarded<State> m_State;
    Saver m_Saver; // last, so that its thread ends first
};

}
