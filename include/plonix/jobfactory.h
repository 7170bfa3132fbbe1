#pragma once

#include <cstdio>
#include <functional>
#include <memory>

#include <plonix/productmanager.h>
#include <plonix/stringhelpers.h>
#include <zelk/uid.h>

namespace plonix {

class Job;
class Parameter;
class Product;

/// Creates jobs by product type, from the job classes and products installed in this process.
///
/// Thread-safe. Callbacks and events run on the calling thread, without a lock.
class JobFactory {
public:
    class Monitor;

    using Creator = std::function<std::shared_ptr<Job>(const UID& type)>;
    /// Fills in `values` after the parameter `changed` was edited.
    using AutoDetector =
        std::function<void(const UID& type, const String& changed, OptionMap& values)>;

    JobFactory() = delete;

    /// Replaces a class with the same case-sensitive name. Throws if `creator` is empty.
    static void InstallClass(const String& name, Creator creator, AutoDetector autoDetect = {});
    static vector<String> ListClasses();

    /// Installs a copy of `product`, completed with the parameters that every job has. Logs an
    /// error and returns false if the product is null, has no type or names an unknown class.
    static bool InstallProduct(const std::shared_ptr<const Product>& product);
    /// Installs the JSON products in the program's "Modules" directory, in name order.
    static void LoadDefaultProducts();
    /// Returns the types in ascending order, without those whose removal is pending.
    static vector<UID> ListProducts();
    /// Whether `ListProducts` returns the type.
    static bool IsOffered(const UID& type);
    /// Returns null if the product is not installed. The result never changes.
    static std::shared_ptr<const Product> GetProduct(const UID& type);
    /// Returns a deep copy, which takes effect only when it is installed. Throws if the product is
    /// not installed.
    static std::shared_ptr<Product> GetMutableProduct(const UID& type);
    /// Finds an installed product by ID string, name or alias. Otherwise makes `type` null.
    [[nodiscard]] static bool FindType(const String& text, UID& type);
    /// Returns null if the product is not installed or has no such parameter.
    static std::shared_ptr<const Parameter> GetTypeParameterInfo(const UID& type,
                                                                 std::string_view name);

    /// Returns a job with a new ID. Throws if the product or its class is not installed.
    static std::shared_ptr<Job> CreateJob(const UID& type);
    /// Like `CreateJob` without the ID and the creation time, for a job that is overwritten at once.
    static std::shared_ptr<Job> CreateBlankJob(const UID& type);

    /// Returns false if AutoDetect would change nothing, whatever the value is.
    static bool CanAutoDetect(const UID& type, const String& changed);
    /// Fills in the `values` that follow from the parameter `changed`, first by the job class and
    /// then by the product's rules. Returns false if the user has turned auto-detection off.
    static bool AutoDetect(const UID& type, const String& changed, OptionMap& values);

    static void ReportStatistics(FILE* out);
};

/// Collects every job that the factory creates on this thread while the monitor exists.
///
/// Must be destroyed on the thread that constructed it.
class JobFactory::Monitor : public vector<std::shared_ptr<Job>> {
public:
    Monitor();
    ~Monitor();
    Monitor(const Monitor&) = delete;
    Monitor& operator=(const Monitor&) = delete;
};

/// Returns a new job of the same type filled by `Job::Copy`, or null if `job` has no type.
std::shared_ptr<Job> SDuplicateJob(const Job& job, bool copyDistributor);

}
