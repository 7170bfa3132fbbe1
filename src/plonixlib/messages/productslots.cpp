#include <plonix/appqueries.h>
#include <plonix/enginemessages.h>
#include <plonix/help.h>
#include <plonix/jobfactory.h>
#include <plonix/productevents.h>
#include <plonix/productmessages.h>
#include <zelk/log.h>

#include "base/startup.h"

namespace plonix {
namespace {

void OnSyncHelp(const std::shared_ptr<SyncHelpMsg>& message)
{
    // The primary owns the table; a client must not replace it.
    if (!AppQueries::Current().IsTheMaster())
        DefaultHelpTexts::SetAll(message->m_HelpTexts);
}

void OnProduct(const std::shared_ptr<ProductMsg>& message)
{
    using enum ProductManager::Offer;
    if (message->m_Product)
        ProductManager::InstallProduct(message->m_Product, message->m_Removed ? No : Yes);
}

void OnRemoveProduct(const std::shared_ptr<RemoveProductMsg>& message)
{
    ProductManager::RemoveProduct(message->m_ID);
}

void OnDefaultEngineOptions(const std::shared_ptr<DefaultEngineOptionsMsg>& message)
{
    EngineDefaultOptionChangedEvt event;
    event.options = message->m_Options;
    event.product = ProductManager::SetDefaults(message->m_ProductID, event.options);
    if (event.product)
        event.Trigger();
    else
        LogWarning("Ignoring default engine options for unknown type: "
                   + message->m_ProductID.ToString());
}

}

/// Applies the messages that keep this program's products and help equal to the master's.
void ConnectProductMessages(Receiver& library)
{
    SyncHelpMsg::s_Signal.Connect(&library, OnSyncHelp);
    ProductMsg::s_Signal.Connect(&library, OnProduct);
    EndProductsMsg::s_Signal.Connect(&library,
                                     [](const auto&) { ProductManager::EndReplacement(); });
    RemoveProductMsg::s_Signal.Connect(&library, OnRemoveProduct);
    DefaultEngineOptionsMsg::s_Signal.Connect(&library, OnDefaultEngineOptions);
}

}
