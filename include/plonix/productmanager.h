#pragma once

#include <cstdio>
#include <memory>

#include <plonix/producttoken.h>
#include <plonix/stringhelpers.h>
#include <zelk/uid.h>

namespace plonix {

class Product;

/// The table of installed products behind `JobFactory`, for the code that keeps it in step with
/// the master.
///
/// Thread-safe. Events run on the calling thread, without a lock.
class ProductManager {
public:
    ProductManager() = delete;

    /// Whether `ListProducts` returns a product.
    enum class Offer {
        Yes,
        No, ///< The master has removed it, and keeps it only for the jobs that it still has.
    };

    /// Installs a copy of `product` without checking or completing it, cancels a pending removal
    /// and triggers `ProductInstalledEvt`. In the master, a secret without a default keeps the one
    /// that it had in the product that is replaced.
    static void InstallProduct(const std::shared_ptr<const Product>& product,
                               Offer offer = Offer::Yes);
    /// Swaps in a copy of the product with new defaults for its engine options, without any event.
    /// Returns the copy, or null if the product is not installed.
    static std::shared_ptr<const Product> SetDefaults(const UID& type, const OptionMap& defaults);
    /// Removes a product as soon as none of its jobs is left, and triggers `ProductRemovedEvt` now.
    /// The null ID replaces all products with the default ones.
    static void RemoveProduct(const UID& type);
    /// Removes every product that is not installed again before `EndReplacement`. They all stay
    /// usable until then, so that nothing that needs one is lost.
    static void BeginReplacement();
    static void EndReplacement();
    /// Removes all products at once, without any event.
    static void ResetProducts();

    // These do the work of `JobFactory::ListProducts`, `GetProduct` and `FindType`.

    static vector<UID> ListProducts();
    /// Also returns the types that are not offered, or whose removal is pending.
    static vector<UID> ListUsableProducts();
    static std::shared_ptr<const Product> GetProduct(const UID& type);
    [[nodiscard]] static bool FindProductID(const String& text, UID& type);

private:
    friend class JobFactory;

    static ProductToken TakeToken(const UID& type);
    static void ReportStatistics(FILE* out, size_t classes);
};

}
