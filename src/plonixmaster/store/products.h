#pragma once

#include <atomic>

#include <plonix/handlerlist.h>
#include <plonix/saver.h>
#include <zelk/guarded.h>

#include "base/host.h"
#include "base/masters.h"
#include "store/database.h"

namespace plonix {

class Product;
class ProductMsg;

/// Keeps the installed products in their file, and sends them and their changes to the clients.
///
/// Thread-safe. Its lock is an object lock: messages are queued under it.
class Products : public Store {
public:
    Products(const Database& database, Host& host, Masters& masters);
    ~Products() override;

    /// Sets what runs on the saver's thread after each write of the file. Call it before Load.
    void OnSaved(std::function<void()> handler) { m_Saved = std::move(handler); }

    /// Sends the help texts, every product and the end marker.
    void SendAll(const Client& client) const;
    /// Tells everyone about the removed products whose last job has gone.
    void AnnounceRemovals();

    // Removals that wait for a product's last job survive a restart and a takeover.

    void SendPendingRemovals(const Client& mirror) const;
    /// Takes over the primary's list.
    void SetPendingRemovals(set<UID> types);
    /// Removes the products that were pending at the last `Load`. The jobs must have been loaded.
    void ResumeRemovals();

    void Load() override;
    bool Flush() override;
    /// Products stay installed until the next Load.
    void Clear() override { m_Sent.Exchange({}); }

private:
    /// What the file holds.
    struct Contents {
        set<UID> removed;
        vector<String> help;
        vector<std::shared_ptr<const Product>> products;
    };

    /// What the clients have been sent.
    struct Sent {
        vector<String> help;
        map<UID, std::shared_ptr<ProductMsg>> messages; // kept, so that each is packed only once
        set<UID> removed; // the clients still have them, and need them while there are jobs

        std::shared_ptr<ProductMsg> MessageFor(const UID& type);
    };

    void Installed(const UID& type);
    void ListEnded();
    void Removed(const UID& type);
    void SendProduct(const std::shared_ptr<ProductMsg>& message);
    void RelayRemovals(const Sent& sent);
    void MarkDirty(const Sent& sent);
    void WriteFiles() const;

    const Database& m_Database;
    Host& m_Host;
    Masters& m_Masters;
    std::function<void()> m_Saved = [] {};
    std::atomic<bool> m_Loading = false;
    mutable Guarded<Sent> m_Sent;
    Guarded<Contents> m_ToSave; // a leaf
    Saver m_Saver;
    Receiver m_Receiver;
};

}
