#include <plonix/jobfactory.h>

#include <algorithm>
#include <atomic>

#include <plonix/appqueries.h>
#include <plonix/errors.h>
#include <plonix/job.h>
#include <plonix/product.h>
#include <plonix/productjson.h>
#include <zelk/calltrace.h>
#include <zelk/guarded.h>
#include <zelk/log.h>
#include <zelk/optionsfile.h>

#include "model/moduledirectory.h"

namespace plonix {
namespace {

struct JobClass {
    JobFactory::Creator create;
    JobFactory::AutoDetector autoDetect;
};

using JobClasses = map<String, std::shared_ptr<const JobClass>>;

std::atomic<uint64> s_JobsCreated = 0;
thread_local vector<JobFactory::Monitor*> s_ThreadMonitors;

SharedGuarded<JobClasses>& InstalledClasses()
{
    static auto& classes = *new SharedGuarded<JobClasses>;
    return classes;
}

std::shared_ptr<const JobClass> FindJobClass(const String& name)
{
    const auto classes = InstalledClasses().Read();
    const auto found = classes->find(name);
    return found == classes->end() ? nullptr : found->second;
}

/// Throws if either is not installed.
std::pair<std::shared_ptr<const Product>, std::shared_ptr<const JobClass>>
ProductAndClass(const UID& type)
{
    auto product = ProductManager::GetProduct(type);
    if (!product) {
        Exception::Throw("ProductManager", "GetClass", FarmErr::UnknownProduct,
                         "Asked to get class info for a Product that is not installed: "
                             + type.ToString());
    }
    auto jobClass = FindJobClass(product->Class());
    if (!jobClass) {
        Exception::Throw("ProductManager", "GetClass", FarmErr::UnknownProduct,
                         "Could not find class '" + product->Class()
                             + "' for Product: " + product->Name());
    }
    return {std::move(product), std::move(jobClass)};
}

/// Returns an empty string for a product that can be installed.
String WhyNotInstallable(const Product* product)
{
    if (!product)
        return "Cannot install invalid product handle";

    const String prefix = "Cannot install Product '" + product->Name() + "' - ";
    if (!product->GetType())
        return prefix + "Type ID is NULL";
    if (!FindJobClass(product->Class()))
        return prefix + "Missing required class: " + product->Class();
    return {};
}

}

void JobFactory::InstallClass(const String& name, Creator creator, AutoDetector autoDetect)
{
    if (!creator) {
        Exception::Throw("JobFactory", "InstallClass", Err::BadArgument,
                         "Class must have a valid Job creator function");
    }
    auto jobClass =
        std::make_shared<const JobClass>(JobClass{std::move(creator), std::move(autoDetect)});
    InstalledClasses().With([&](JobClasses& classes) { classes[name].swap(jobClass); });
}

vector<String> JobFactory::ListClasses()
{
    vector<String> names;
    for (const auto classes = InstalledClasses().Read(); const auto& [name, jobClass] : *classes)
        names.push_back(name);
    return names;
}

bool JobFactory::InstallProduct(const std::shared_ptr<const Product>& product)
{
    _CallEntry here;

    if (const String refusal = WhyNotInstallable(product.get()); !refusal.Empty()) {
        LogError(refusal);
        return false;
    }

    const std::shared_ptr<Product> complete = product->DeepCopy();
    if (complete->GetParamCount() == 0)
        Job::FillProduct(*complete);
    Job::FillEventCommandInfo(*complete);
    Job::UpdateTypes(*complete);

    ProductManager::InstallProduct(complete);
    LogStatus("Installed Product: " + complete->Name());
    return true;
}

void JobFactory::LoadDefaultProducts()
{
    _CallEntry here;

    for (const Path& file : ListModuleFiles(".json")) {
        if (const auto product = SLoadProductFile(file))
            InstallProduct(product);
        else
            LogWarning("Unable to load JSON prdouct file: " + file);
    }
}

vector<UID> JobFactory::ListProducts()
{
    return ProductManager::ListProducts();
}

bool JobFactory::IsOffered(const UID& type)
{
    return std::ranges::count(ListProducts(), type) > 0;
}

std::shared_ptr<const Product> JobFactory::GetProduct(const UID& type)
{
    return ProductManager::GetProduct(type);
}

std::shared_ptr<Product> JobFactory::GetMutableProduct(const UID& type)
{
    const auto product = GetProduct(type);
    if (!product) {
        Exception::Throw("JobFactory", "GetMutableProduct", FarmErr::UnknownProduct,
                         "Asked to get mutable access to a Product that is not installed: "
                             + type.ToString());
    }
    return product->DeepCopy();
}

bool JobFactory::FindType(const String& text, UID& type)
{
    return ProductManager::FindProductID(text, type);
}

std::shared_ptr<const Parameter> JobFactory::GetTypeParameterInfo(const UID& type,
                                                                  std::string_view name)
{
    // Owned through the product, whose reference count belongs to this thread.
    const auto product = GetProduct(type);
    const Parameter* parameter = product ? product->FindParam(name) : nullptr;
    return parameter ? std::shared_ptr<const Parameter>(product, parameter) : nullptr;
}

std::shared_ptr<Job> JobFactory::CreateJob(const UID& type)
{
    std::shared_ptr<Job> job = CreateBlankJob(type);
    job->SetID(UID(/*generate=*/true));
    job->SetCreated(Time::CurrentTime());
    return job;
}

std::shared_ptr<Job> JobFactory::CreateBlankJob(const UID& type)
{
    _CallEntry here;

    std::shared_ptr<Job> job = ProductAndClass(type).second->create(type);
    if (!job) {
        Exception::Throw("JobFactory", "CreateJob", Err::NotCreated,
                         "Create method returned empty for Product ID: " + type.ToString());
    }
    job->m_ProductToken = ProductManager::TakeToken(type);
    job->SetType(type);

    ++s_JobsCreated;
    for (Monitor* monitor : s_ThreadMonitors)
        monitor->push_back(job);
    return job;
}

bool JobFactory::CanAutoDetect(const UID& type, const String& changed)
{
    const auto product = GetProduct(type);
    const auto jobClass = product ? FindJobClass(product->Class()) : nullptr;
    return jobClass && (jobClass->autoDetect || product->GetAutoDetectStrings().contains(changed));
}

bool JobFactory::AutoDetect(const UID& type, const String& changed, OptionMap& values)
{
    _CallEntry here;

    if (!AppQueries::GetOptions().GetValue(type.ToString(), "AutoDetect", true))
        return false;

    const auto [product, jobClass] = ProductAndClass(type);
    if (jobClass->autoDetect)
        jobClass->autoDetect(type, changed, values);

    const Product::AutoDetectStrings& rules = product->GetAutoDetectStrings();
    if (const auto rule = rules.find(changed); rule != rules.end()) {
        for (const auto& [target, pattern] : rule->second)
            values.insert_or_assign(target, Job::FormatStringWithParameters(pattern, values));
    }
    return true;
}

void JobFactory::ReportStatistics(FILE* out)
{
    _DoFTrace(out, "JobFactory created %llu total jobs\n", s_JobsCreated.load());
    ProductManager::ReportStatistics(out, ListClasses().size());
    _DoFTrace(out, "\n");
}

JobFactory::Monitor::Monitor()
{
    s_ThreadMonitors.push_back(this);
}

JobFactory::Monitor::~Monitor()
{
    std::erase(s_ThreadMonitors, this);
}

std::shared_ptr<Job> SDuplicateJob(const Job& job, bool copyDistributor)
{
    const UID type = job.Type();
    if (!type)
        return nullptr;
    std::shared_ptr<Job> duplicate = JobFactory::CreateBlankJob(type);
    duplicate->Copy(job, copyDistributor);
    return duplicate;
}

}
