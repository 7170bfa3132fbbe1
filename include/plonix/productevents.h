#pragma once

#include <memory>

#include <plonix/event.h>
#include <plonix/stringhelpers.h>

/// Events about products.
namespace plonix {

class Product;

/// Asks every module to install its built-in products.
struct InstallDefaultProductsEvt
    : EventType<InstallDefaultProductsEvt, "966092f5-51d2-4c95-9719-7736b3846c51"> {};

/// Asks the module that owns a job class for a new product of that class.
struct CreateDefaultProductEvt
    : EventType<CreateDefaultProductEvt, "26f28dc5-1073-4109-8ae4-0dd1656270b6"> {
    String className;
    std::shared_ptr<Product> product; ///< The result; stays null if no module owns the class.
};

struct ProductInstalledEvt
    : EventType<ProductInstalledEvt, "406acff7-8734-4835-aaec-e8400f5d2dea"> {
    std::shared_ptr<const Product> product;
};

struct ProductRemovedEvt : EventType<ProductRemovedEvt, "8a60a17f-86cf-4124-b0e9-1b3393a98b05"> {
    UID typeID;
};

/// Triggered after `options` have become the product's default engine options.
struct EngineDefaultOptionChangedEvt
    : EventType<EngineDefaultOptionChangedEvt, "3b827101-9b76-4b4b-ba84-90f42fd69672"> {
    std::shared_ptr<const Product> product;
    OptionMap options;
};

}
