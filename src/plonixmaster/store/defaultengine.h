#pragma once

#include <plonix/handlerlist.h>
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
    ~DefaultEngine() override;

    /// Returns the default options of the installed products.
    map<UID, OptionMap> ProductDefaults() const;
    OptionMap ProductDefaults(const UID& type) const;

    /// Queues a save of the settings that the default engine has by then.
    void SaveSettings();
    /// Adds to the product's default options, and queues their save.
    void SaveProductDefaults(const UID& type, const OptionMap& options);

    void Load() override;
    bool Flush() override;
    void Clear() override;
    void EndFullUpdate() override;

private:
    struct State {
        map<UID, OptionMap> productDefaults; // also of products that may be installed later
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
    Saver m_Saver; // after what its thread uses
    Receiver m_Receiver;
};

}
