#include <plonix/productmanager.h>

#include <algorithm>
#include <atomic>

#include <plonix/appqueries.h>
#include <plonix/product.h>
#include <plonix/productevents.h>
#include <plonix/secrets.h>
#include <zelk/adaptivemutex.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/guarded.h>
#include <zelk/log.h>

namespace plonix {

/// What all tokens of one type point to. Its use count is the number of jobs of that type.
class ProductUsage {
public:
    explicit ProductUsage(const UID& type) : m_Type(type) {}
    /// Completes a pending removal.
    ~ProductUsage();
    ProductUsage(const ProductUsage&) = delete;
    ProductUsage& operator=(const ProductUsage&) = delete;

private:
    UID m_Type;
};

namespace {

/// Incremented, under the table's lock, whenever a product is installed, replaced or removed.
constinit std::atomic<uint64> s_ProductChanges = 0;

struct ProductTable {
    std::shared_ptr<const Product> Find(const UID& type) const
    {
        const auto found = products.find(type);
        return found == products.end() ? nullptr : found->second;
    }

    uint64 JobsOf(const UID& type) const
    {
        const auto found = usage.find(type);
        return found == usage.end() ? 0 : found->second.use_count();
    }

    void Put(const std::shared_ptr<const Product>& product)
    {
        ++s_ProductChanges;
        products[product->GetType()] = product;
    }

    void Erase(const UID& type)
    {
        ++s_ProductChanges;
        products.erase(type);
        usage.erase(type);
        pendingRemovals.erase(type);
        notOffered.erase(type);
    }

    /// Returns the number of jobs that the removal has to wait for.
    uint64 EraseWhenUnused(const UID& type)
    {
        const uint64 jobs = JobsOf(type);
        if (jobs > 0)
            pendingRemovals.insert(type);
        else
            Erase(type);
        return jobs;
    }

    /// Jobs that are still alive stay counted, in case their product is installed again.
    void Clear()
    {
        ++s_ProductChanges;
        products.clear();
        std::erase_if(usage, [](const auto& entry) { return entry.second.expired(); });
        pendingRemovals.clear();
        notOffered.clear();
    }

    bool IsOffered(const UID& type) const
    {
        return !pendingRemovals.contains(type) && !notOffered.contains(type);
    }

    map<UID, std::shared_ptr<const Product>> products;
    map<UID, std::weak_ptr<const ProductUsage>> usage;
    set<UID> pendingRemovals;
    set<UID> notOffered; // but needed until the master has no jobs of these types
};

/// No token may be destroyed under this lock.
Guarded<ProductTable, AdaptiveMutex>& TheProductTable()
{
    static auto& table = *new Guarded<ProductTable, AdaptiveMutex>;
    return table;
}

/// One thread's view of the table. Every value of a job is read through its product, so the table's
/// lock and the product's reference count would be contended by all threads.
class ProductCache {
public:
    /// Returns null while the thread is ending.
    static ProductCache* OfThisThread()
    {
        if (t_Destroyed)
            return nullptr;
        thread_local ProductCache cache;
        return &cache;
    }

    ~ProductCache() { t_Destroyed = true; }

    std::shared_ptr<const Product> Find(const UID& type)
    {
        if (const uint64 changes = s_ProductChanges; std::exchange(m_Changes, changes) != changes)
            m_Products.clear();
        if (const auto found = m_Products.find(type); found != m_Products.end())
            return found->second;

        const std::shared_ptr<const Product> product = TheProductTable().Lock()->Find(type);
        return product ? m_Products[type] = WithOwnCount(product) : nullptr;
    }

private:
    static std::shared_ptr<const Product> WithOwnCount(std::shared_ptr<const Product> product)
    {
        return {std::make_shared<decltype(product)>(product), product.get()};
    }

    static inline constinit thread_local bool t_Destroyed = false;

    uint64 m_Changes = 0;
    map<UID, std::shared_ptr<const Product>> m_Products;
};

void LogProductRemoval(const UID& type)
{
    LogStatus("Removing product ID: " + type.ToString());
}

void RemoveWhenUnused(const UID& type)
{
    const uint64 jobs = TheProductTable().Lock()->EraseWhenUnused(type);
    if (jobs == 0)
        return LogProductRemoval(type);
    LogStatus(SFormat("Asked to remove product ID: %s\n\t%llu outstanding: Removal pending",
                      type.ToString().c_str(), jobs));
}

bool HasDefaultSetting(const Parameter& parameter)
{
    return parameter.GetAllSettings().contains(Setting::Default);
}

/// Exported products omit the defaults of secrets, and importing one must not erase them.
void KeepSecretDefaults(MutableParameterInfo parameter, const Parameter* replaced)
{
    if (!replaced)
        return;
    if (IsSecret(**parameter) && !HasDefaultSetting(**parameter) && HasDefaultSetting(*replaced))
        parameter.SetDefault(replaced->GetDefault());

    for (size_t i = 0; i < parameter->GetSubParamCount(); ++i) {
        const MutableParameterInfo subParam = parameter.GetMutableSubParam(i);
        KeepSecretDefaults(subParam, replaced->GetSubParam(subParam->GetName()).get());
    }
}

void KeepSecretDefaults(Product& product, const Product& replaced)
{
    for (size_t i = 0; i < product.GetParamCount(); ++i) {
        const MutableParameterInfo parameter = product.GetMutableParam(i);
        KeepSecretDefaults(parameter, replaced.FindParam(parameter->GetName()));
    }
}

}

ProductUsage::~ProductUsage()
{
    const bool removed = TheProductTable().With([this](ProductTable& table) {
        // Another thread may have created a job, with a new token, since the last one went away.
        if (!table.pendingRemovals.contains(m_Type) || table.JobsOf(m_Type) > 0)
            return false;
        table.Erase(m_Type);
        return true;
    });
    if (removed)
        LogProductRemoval(m_Type);
}

void ProductManager::InstallProduct(const std::shared_ptr<const Product>& product, Offer offer)
{
    _CallEntry here;

    const std::shared_ptr<Product> copy = product->DeepCopy();
    copy->SimplifyHelp();
    // All other programs must have exactly the master's products.
    const bool keepSecrets = AppQueries::Current().IsTheMaster();
    TheProductTable().With([&](ProductTable& table) {
        const bool wasRemoved = table.pendingRemovals.erase(copy->GetType()) > 0;
        if (const auto replaced = table.Find(copy->GetType());
            replaced && !wasRemoved && keepSecrets)
            KeepSecretDefaults(*copy, *replaced);
        copy->BuildIndex();
        table.Put(copy);
        if (offer == Offer::Yes)
            table.notOffered.erase(copy->GetType());
        else
            table.notOffered.insert(copy->GetType());
    });

    ProductInstalledEvt event;
    event.product = copy;
    event.Trigger();
}

std::shared_ptr<const Product> ProductManager::SetDefaults(const UID& type,
                                                           const OptionMap& defaults)
{
    _CallEntry here;

    // `SetDefaults` logs, so it runs without the lock and is repeated if another change came first.
    while (const auto installed = GetProduct(type)) {
        const auto changed = std::make_shared<Product>(*installed);
        changed->SetDefaults(defaults);
        changed->BuildIndex();

        const auto table = TheProductTable().Lock();
        if (table->Find(type) == installed) {
            table->Put(changed);
            return changed;
        }
    }
    return nullptr;
}

void ProductManager::RemoveProduct(const UID& type)
{
    _CallEntry here;

    if (type) {
        RemoveWhenUnused(type);
    } else {
        LogStatus("Resetting to default products");
        BeginReplacement();
        InstallDefaultProductsEvt().Trigger();
        EndReplacement();
    }

    ProductRemovedEvt event;
    event.typeID = type;
    event.Trigger();
}

void ProductManager::BeginReplacement()
{
    TheProductTable().With([](ProductTable& table) {
        for (const auto& [type, product] : table.products)
            table.pendingRemovals.insert(type);
    });
}

void ProductManager::EndReplacement()
{
    TheProductTable().With([](ProductTable& table) {
        for (const auto pending = table.pendingRemovals; const UID& type : pending)
            table.EraseWhenUnused(type);
    });
}

void ProductManager::ResetProducts()
{
    LogStatus("Clearing all products");
    TheProductTable().Lock()->Clear();
}

vector<UID> ProductManager::ListProducts()
{
    const auto table = TheProductTable().Lock();
    vector<UID> types;
    for (const auto& [type, product] : table->products) {
        if (table->IsOffered(type))
            types.push_back(type);
    }
    return types;
}

vector<UID> ProductManager::ListUsableProducts()
{
    const auto table = TheProductTable().Lock();
    vector<UID> types;
    for (const auto& [type, product] : table->products)
        types.push_back(type);
    return types;
}

std::shared_ptr<const Product> ProductManager::GetProduct(const UID& type)
{
    ProductCache* cache = ProductCache::OfThisThread();
    return cache ? cache->Find(type) : TheProductTable().Lock()->Find(type);
}

bool ProductManager::FindProductID(const String& text, UID& type)
{
    UID id;
    const bool isID = id.FromString(text);

    const auto table = TheProductTable().Lock();
    const auto isMeant = [&](const auto& entry) {
        return isID ? entry.first == id : entry.second->IsName(text);
    };
    auto found = std::ranges::find_if(table->products, [&](const auto& entry) {
        return isMeant(entry) && table->IsOffered(entry.first);
    });
    // A removed product is only meant if none has replaced it.
    if (found == table->products.end())
        found = std::ranges::find_if(table->products, isMeant);
    type = found == table->products.end() ? UID::Null : found->first;
    return found != table->products.end();
}

ProductToken ProductManager::TakeToken(const UID& type)
{
    const auto table = TheProductTable().Lock();
    std::weak_ptr<const ProductUsage>& usage = table->usage[type];
    ProductToken token = usage.lock();
    if (!token)
        usage = token = std::make_shared<const ProductUsage>(type);
    return token;
}

void ProductManager::ReportStatistics(FILE* out, size_t classes)
{
    const ProductTable table = TheProductTable().Copy();
    _DoFTrace(out, "ProductManager:\n\t%zu classes, %zu products\n", classes,
              table.products.size());
    for (const auto& [type, usage] : table.usage)
        _DoFTrace(out, "\tType {%s} outstanding: %llu\n", type.ToString().c_str(),
                  table.JobsOf(type));
}

}
