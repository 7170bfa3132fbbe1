#include "products/productedits.h"

#include <algorithm>

#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/messenger.h>
#include <plonix/product.h>
#include <plonix/productmessages.h>
#include <zelk/buffer.h>
#include <zelk/log.h>

#include "farm/jobinfo.h"
#include "farm/joblist.h"

namespace plonix {
namespace {

/// Returns null if there is no such product.
std::shared_ptr<Product> CopyInstalled(const UID& id)
{
    const std::shared_ptr<const Product> installed = JobFactory::GetProduct(id);
    if (!installed)
        return nullptr;
    std::shared_ptr<Product> copy = installed->DeepCopy();
    copy->ExpandHelp();
    return copy;
}

std::string Store(const Product& product)
{
    DynamicBuffer buffer;
    DynamicBufferStream out(&buffer);
    SSaveProduct(*CopyToExchange(product), out);
    out.Close();
    return {reinterpret_cast<const char*>(buffer.Address()), size_t(buffer.Position())};
}

}

std::shared_ptr<Product> CopyToExchange(const Product& product)
{
    std::shared_ptr<Product> copy = product.DeepCopy();
    copy->SimplifyHelp();
    return copy;
}

bool ProductEdits::Edited::HasChanged() const
{
    return before.empty() || Store(*product) != before;
}

vector<ProductEdits::Entry> ProductEdits::List() const
{
    vector<Entry> entries;
    for (const auto& [id, edited] : m_Edited)
        entries.push_back({id, edited.product->Name()});
    for (const UID& id : JobFactory::ListProducts()) {
        const std::shared_ptr<const Product> product = JobFactory::GetProduct(id);
        if (product && !m_Edited.contains(id) && !m_Removed.contains(id))
            entries.push_back({id, product->Name()});
    }
    std::ranges::stable_sort(entries, String::ciless(), &Entry::name);
    return entries;
}

std::shared_ptr<Product> ProductEdits::Edit(const UID& id)
{
    // Others may have changed the products that were only looked at.
    std::erase_if(m_Edited, [](const auto& entry) { return !entry.second.HasChanged(); });
    if (const auto found = m_Edited.find(id); found != m_Edited.end())
        return found->second.product;
    std::shared_ptr<Product> product = CopyInstalled(id);
    if (product)
        m_Edited[id] = {product, Store(*product)};
    return product;
}

void ProductEdits::Add(const std::shared_ptr<Product>& product)
{
    m_Edited[product->GetType()] = {product, {}};
}

void ProductEdits::Remove(const UID& id)
{
    m_Edited.erase(id);
    m_Removed.insert(id);
}

bool ProductEdits::HasChanges() const
{
    return !m_Removed.empty() || std::ranges::any_of(m_Edited, [](const auto& entry) {
        return entry.second.HasChanged();
    });
}

std::optional<ProductEdits::Conflict> ProductEdits::FindConflict() const
{
    for (const auto& [id, edited] : m_Edited) {
        if (!edited.HasChanged())
            continue;
        set<String> names;
        for (const Parameter& parameter : edited.product->GetParams()) {
            if (!names.insert(parameter.GetName()).second)
                return Conflict{edited.product->Name(), parameter.GetName()};
        }
    }
    return std::nullopt;
}

vector<String> ProductEdits::ListOverwritten() const
{
    vector<String> names;
    for (const auto& [id, edited] : m_Edited) {
        if (edited.before.empty() || !edited.HasChanged())
            continue;
        const std::shared_ptr<const Product> installed = CopyInstalled(id);
        if (!installed || Store(*installed) != edited.before)
            names.push_back(edited.product->Name());
    }
    return names;
}

vector<String> ProductEdits::ListRemovedInUse() const
{
    set<UID> used;
    for (const std::shared_ptr<JobInfo>& job : JobList::GetAllJobInfos())
        used.insert(job->GetJob()->Type());
    vector<String> names;
    for (const UID& id : m_Removed) {
        const std::shared_ptr<const Product> product = JobFactory::GetProduct(id);
        if (product && used.contains(id) && !m_Edited.contains(id))
            names.push_back(product->Name());
    }
    return names;
}

void ProductEdits::Send() const
{
    for (const UID& id : m_Removed) {
        LogInfo("Sending remove product: " + id.ToString());
        const auto message = RemoveProductMsg::Create();
        message->m_ID = id;
        Messenger::Send(message);
    }
    for (const auto& [id, edited] : m_Edited) {
        if (!edited.HasChanged())
            continue;
        LogInfo("Sending updated product: " + id.ToString() + " " + edited.product->Name());
        const auto message = ProductMsg::Create();
        message->Fill(CopyToExchange(*edited.product));
        Messenger::Send(message);
    }
}

}
