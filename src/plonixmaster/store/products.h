#pragma once

#include "host.h"
#include "store/database.h"

namespace plonix {

/// Keeps the installed products in their file, and sends them and their changes to the clients.
///
/// Thread-safe.
class Products : public Store {
public:
    /// `saved` runs on the saver's thread after each write of the file.
    Products(const Database& database, Host& host, std::function<void()> saved);

    /// Sends the help texts, every product and the end marker.
    void SendAll(const Client& client) const;

    void Load() override;
    void Flush() override;
    /// Products stay installed until the next Load.
    void Clear() override {}
};

}
