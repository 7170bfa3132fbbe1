#pragma once

#include <memory>
#include <optional>
#include <string>

#include <zelk/uid.h>

namespace plonix {
using namespace zelk;

class Product;

/// What an administrator has changed about the farm's products. Nothing reaches the farm before Send.
class ProductEdits {
public:
    struct Entry {
        UID id;
        String name;
    };

    /// The installed and the new products without the removed ones, ordered by name.
    vector<Entry> List() const;
    /// Returns the copy of a product that may be changed, or null if there is no such product.
    /// Unchanged copies that were returned before are no longer used.
    std::shared_ptr<Product> Edit(const UID& id);
    /// Adds a product, or replaces the one with the same ID.
    void Add(const std::shared_ptr<Product>& product);
    void Remove(const UID& id);

    bool HasChanges() const;

    struct Conflict {
        String product;
        String parameter;
    };
    /// Finds a changed product with two parameters of the same name.
    std::optional<Conflict> FindConflict() const;
    /// The names of the changed products that others have changed or removed in the meantime.
    vector<String> ListOverwritten() const;
    /// The names of the removed products that the master keeps until their last job is deleted.
    vector<String> ListRemovedInUse() const;
    /// Sends the removals and then the changed products to the master.
    void Send() const;

private:
    struct Edited {
        std::shared_ptr<Product> product;
        std::string before; ///< As it is stored. Empty for a new product.

        bool HasChanged() const;
    };

    map<UID, Edited> m_Edited;
    set<UID> m_Removed;
};

/// Returns a copy whose help is stored in the short form, as others store and exchange it.
std::shared_ptr<Product> CopyToExchange(const Product& product);

}
