#pragma once

#include <plonix/stringhelpers.h>

#include "store/database.h"

namespace plonix {

/// The file with the settings that engines inherit, and with their default options for each product.
///
/// Thread-safe.
class DefaultEngine : public Store {
public:
    explicit DefaultEngine(const Database& database);

    map<UID, OptionMap> ProductDefaults() const;

    void Load() override;
    void Flush() override;
    void Clear() override;
};

}
