#include "store/products.h"

#include <plonix/appqueries.h>
#include <plonix/clientmessages.h>
#include <plonix/help.h>
#include <plonix/jobfactory.h>
#include <plonix/product.h>
#include <plonix/productdatabase.h>
#include <plonix/productevents.h>
#include <plonix/productmessages.h>
#include <plonix/secrets.h>
#include <plonix/wire.h>
#include <zelk/application.h>
#include <zelk/filestream.h>
#include <zelk/log.h>

#include "base/mastermessages.h"

namespace plonix {
namespace {

constexpr const char* k_ProductsFile = "Products.db";
constexpr const char* k_RemovalsFile = "RemovedProducts.db";

std::shared_ptr<SyncHelpMsg> MakeHelpMsg(vector<String> help)
{
    const auto message = SyncHelpMsg::Create();
    message->m_HelpTexts = std::move(help);
    return message;
}

using ProductsByType = map<UID, std::shared_ptr<const Product>>;

/// Returns what this version installs on a new farm. Leaves no product installed.
ProductsByType FindDefaultProducts()
{
    ProductManager::ResetProducts();
    InstallDefaultProductsEvt().Trigger();
    ProductsByType products;
    for (const UID& type : JobFactory::ListProducts())
        products[type] = JobFactory::GetProduct(type);
    ProductManager::ResetProducts();
    return products;
}

String ListMissingParameters(const Product& product, const Product& current)
{
    String names;
    const auto report = [&](const String& name) { names += (names.Empty() ? "" : ", ") + name; };
    for (const Parameter& parameter : current.GetParams()) {
        const Parameter* own = product.FindParam(parameter.GetName());
        if (!own && !parameter.IsCommand() && parameter.GetType() != Parameter::Separator)
            report(parameter.GetName());
        for (const Parameter& sub : parameter.GetSubParams()) {
            if (own && !own->GetSubParam(sub.GetName()))
                report(parameter.GetName() + "." + sub.GetName());
        }
    }
    return names;
}

/// The stored products hide what a new version of Plonix adds to them.
void WarnAboutMissingParameters(const ProductsByType& current)
{
    for (const auto& [type, product] : current) {
        const auto stored = JobFactory::GetProduct(type);
        const String names = stored ? ListMissingParameters(*stored, *product) : String();
        if (!names.Empty()) {
            LogWarning("The stored product '" + stored->Name()
                       + "' lacks parameters of this version: " + names
                       + ". Restoring the default products adds them (see docs/jobs.md)");
        }
    }
}

/// A lost list costs nothing but a second request to remove the products.
set<UID> ReadRemovals(const Path& file)
{
    set<UID> types;
    if (!File::Exists(file))
        return types;
    try {
        InFile in(file, /*useAltFolders=*/false, /*bufferSize=*/-1, /*binaryString=*/true);
        unsigned int version = 0;
        in.Get(version);
        Wire(in, version)(types);
    } catch (const Exception& e) {
        LogWarning("Could not read the products to remove: " + e.DebugMessage());
        types.clear();
    }
    return types;
}

void WriteRemovals(const Path& file, set<UID> types)
{
    if (types.empty()) {
        if (File::Exists(file))
            File::Delete(file);
        return;
    }
    const auto write = [&](OutFile& out) {
        out.Put(k_PlonixVersion);
        Wire(out, k_PlonixVersion)(types);
    };
    ReplaceFile(file, write, /*binaryString=*/true);
}

bool HasSecretDefault(const std::shared_ptr<const Product>& product)
{
    return std::ranges::any_of(product->GetParams(), [](const Parameter& parameter) {
        return IsSecret(parameter) && !parameter.GetDefault().Empty();
    });
}

}

Products::Products(const Database& database, Host& host, Masters& masters)
    : m_Database(database),
      m_Host(host),
      m_Masters(masters),
      m_Saver("ProductSaver", [this](const UID&) { WriteFiles(); })
{
    ProductInstalledEvt::AddHandler(
        &m_Receiver, [this](ProductInstalledEvt& event) { Installed(event.product->GetType()); });
    ProductRemovedEvt::AddHandler(&m_Receiver,
                                  [this](ProductRemovedEvt& event) { Removed(event.typeID); });
    EndProductsMsg::s_Signal.Connect(&m_Receiver, [this](const auto&) { ListEnded(); });
}

Products::~Products()
{
    m_Receiver.DisconnectAll();
}

/// Returns null if the product is not installed.
std::shared_ptr<ProductMsg> Products::Sent::MessageFor(const UID& type)
{
    const auto product = JobFactory::GetProduct(type);
    if (!product)
        return nullptr;

    std::shared_ptr<ProductMsg>& message = messages[type];
    if (!message || message->m_Product != product || message->m_Removed != removed.contains(type)) {
        message = ProductMsg::Create(product);
        message->m_Removed = removed.contains(type);
    }
    return message;
}

void Products::SendAll(const Client& client) const
{
    _CallEntry here;

    const auto sent = m_Sent.Lock();
    if (client->ClientType() != k_EngineClient)
        m_Host.SendTo(client, MakeHelpMsg(SGetAllHelp()));
    for (const UID& type : ProductManager::ListUsableProducts()) {
        if (const auto message = sent->MessageFor(type))
            m_Host.SendTo(client, message);
    }
    m_Host.SendTo(client, EndProductsMsg::Create());
}

void Products::Installed(const UID& type)
{
    const auto sent = m_Sent.Lock();
    if (sent->removed.erase(type))
        RelayRemovals(*sent);
    const auto message = sent->MessageFor(type);
    if (!message)
        return;

    // The table's own change flag would not do: a save or a connecting client resets it.
    if (vector<String> help = SGetAllHelp(); help != sent->help) {
        sent->help = help;
        m_Host.SendToAll(MakeHelpMsg(std::move(help)), Host::Audience::AllButEngines);
    }
    SendProduct(message);
    if (!AppQueries::Current().IsAMirror())
        MarkDirty(*sent);
}

void Products::SendProduct(const std::shared_ptr<ProductMsg>& message)
{
    m_Host.SendToAll(message, Host::Audience::Everyone);
    m_Host.SendToAll(EndProductsMsg::Create(), Host::Audience::Everyone);
}

/// A mirror saves only complete lists, in case its primary dies while sending one.
void Products::ListEnded()
{
    const auto sent = m_Sent.Lock();
    if (AppQueries::Current().IsAMirror())
        MarkDirty(*sent);
}

void Products::Removed(const UID& type)
{
    m_Sent.With([&](Sent& sent) {
        if (type) {
            sent.removed.insert(type);
        } else {
            // The products were reset. Clients must not do that with the files on their own machine.
            for (const auto& [sentType, message] : sent.messages)
                sent.removed.insert(sentType);
            for (const UID& installed : JobFactory::ListProducts())
                sent.removed.erase(installed);
        }
        for (const UID& each : sent.removed) {
            if (const auto message = sent.MessageFor(each))
                SendProduct(message); // it still has jobs, but is no longer offered
        }
        RelayRemovals(sent); // last, because an installation cancels a mirror's removal
        MarkDirty(sent);
    });
    AnnounceRemovals();
}

void Products::AnnounceRemovals()
{
    const auto sent = m_Sent.Lock();
    const size_t gone = std::erase_if(sent->removed, [&](const UID& type) {
        if (JobFactory::GetProduct(type))
            return false;
        sent->messages.erase(type);
        m_Host.SendToAll(RemoveProductMsg::Create(type), Host::Audience::Everyone);
        return true;
    });
    if (gone > 0) {
        RelayRemovals(*sent);
        MarkDirty(*sent);
    }
}

void Products::SendPendingRemovals(const Client& mirror) const
{
    const auto sent = m_Sent.Lock();
    m_Host.SendTo(mirror, MasterRemovedProductsMsg::Create(sent->removed));
}

void Products::SetPendingRemovals(set<UID> types)
{
    const auto sent = m_Sent.Lock();
    // The primary is done with a product whose last job this mirror may still be deleting.
    std::ranges::set_difference(ProductManager::ListUsableProducts(),
                                ProductManager::ListProducts(), std::inserter(types, types.end()));
    sent->removed = std::move(types);
    MarkDirty(*sent);
}

void Products::ResumeRemovals()
{
    for (const auto removed = m_Sent.Lock()->removed; const UID& type : removed)
        ProductManager::RemoveProduct(type);
}

void Products::RelayRemovals(const Sent& sent)
{
    m_Masters.Update([&] { return MasterRemovedProductsMsg::Create(sent.removed); });
}

void Products::MarkDirty(const Sent& sent)
{
    if (m_Loading || !m_Database.IsUsed())
        return;

    // Collected now, because a retry can come after a change of role has reset the products.
    Contents contents{.removed = sent.removed, .help = SGetAllHelp(), .products = {}};
    for (const UID& type : ProductManager::ListUsableProducts()) {
        if (auto product = JobFactory::GetProduct(type))
            contents.products.push_back(std::move(product));
    }
    m_ToSave.Exchange(std::move(contents));
    m_Saver.MarkDirty(UID::Full);
}

/// A removal that was cancelled leaves its file before the new product enters the other one.
void Products::WriteFiles() const
{
    Contents contents = m_ToSave.Copy();
    WriteRemovals(m_Database.Directory() / k_RemovalsFile, contents.removed);

    const auto write = [&](OutFile& out) {
        LogDebug("Saving products to: " + out.Filename());
        out.Put(k_PlonixVersion);
        Wire(out, k_PlonixVersion)(contents.help);
        for (const auto& product : contents.products)
            SSaveProduct(*product, out);
    };

    const Path file = m_Database.Directory() / k_ProductsFile;
    const int permissions = std::ranges::any_of(contents.products, HasSecretDefault) ? 0600 : 0;
    ReplaceFile(file, write, /*binaryString=*/true, permissions);
    LogInfo("Saved products to: " + file);
    m_Saved();
}

void Products::Load()
{
    _CallEntry here;

    LogStatus("Master Loading Products");
    Flush();
    m_Loading = true;
    try {
        const Path file = m_Database.Directory() / k_ProductsFile;
        const ProductsByType current =
            File::Exists(file) ? FindDefaultProducts() : ProductsByType();
        Clear(); // those were sent to nobody
        SLoadProducts(file);
        WarnAboutMissingParameters(current);
        m_Sent.Lock()->removed = ReadRemovals(m_Database.Directory() / k_RemovalsFile);
    } catch (...) {
        m_Loading = false;
        throw;
    }
    m_Loading = false;
}

bool Products::Flush()
{
    AnnounceRemovals();
    return m_Saver.Flush();
}

}
