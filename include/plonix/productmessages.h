#pragma once

#include <plonix/message.h>

/// The messages that keep every program's products equal to the master's. The library applies them
/// itself, so a program needs no handlers.
namespace plonix {

class Product;

/// The master's whole table of help texts, which products refer to.
class SyncHelpMsg : public MessageType<SyncHelpMsg, "f46894d8-c7f4-4fd5-9b47-0b4d57a16329"> {
public:
    vector<String> m_HelpTexts;

protected:
    void Fields(Wire& wire) override;
};

/// Installs a product, replacing one with the same type ID.
class ProductMsg : public MessageType<ProductMsg, "102c7931-2b0c-4d23-ac53-cd7eace1ec26"> {
public:
    void Fill(std::shared_ptr<const Product> product) { m_Product = std::move(product); }
    String DisplayAsString() const override;

    std::shared_ptr<const Product> m_Product; ///< May be null.
    bool m_Removed = false; ///< The master keeps the product only for the jobs that it still has.

protected:
    void Fields(Wire& wire) override;
};

/// Follows the products sent on connection, and each product sent later.
class EndProductsMsg : public MessageType<EndProductsMsg, "9f7cc1c9-3a3e-48ec-9290-2c6480675342"> {
};

/// Removes the product with this type ID. The null ID restores the default products.
class RemoveProductMsg
    : public MessageType<RemoveProductMsg, "81986efc-4367-4cdf-83da-e9eeb6496793", IDMessage> {};

}
