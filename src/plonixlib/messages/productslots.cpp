#include <plonix/appqueries.h>
#include <plonix/enginemessages.h>
#include <plonix/help.h>
#include <plonix/jobfactory.h>
#include <plonix/productevents.h>
#include <plonix/productmessages.h>
#include <zelk/log.h>

namespace plonix {
namespace {

/// Applies the messages that keep this program's products and help equal to the master's.
class ProductSlots : public Receiver {
public:
    ProductSlots()
    {
        SyncHelpMsg::s_Signal.Connect(this, OnSyncHelp);
        ProductMsg::s_Signal.Connect(this, OnProduct);
        RemoveProductMsg::s_Signal.Connect(this, OnRemoveProduct);
        DefaultEngineOptionsMsg::s_Signal.Connect(this, OnDefaultEngineOptions);
    }

private:
    static void OnSyncHelp(const std::shared_ptr<SyncHelpMsg>& message)
    {
        // The primary owns the table; a client must not replace it.
        if (!AppQueries::Current().IsTheMaster())
            DefaultHelpTexts::SetAll(message->m_HelpTexts);
    }

    static void OnProduct(const std::shared_ptr<ProductMsg>& message)
    {
        if (message->m_Product)
            ProductManager::InstallProduct(message->m_Product);
    }

    static void OnRemoveProduct(const std::shared_ptr<RemoveProductMsg>& message)
    {
        ProductManager::RemoveProduct(message->m_ID);
    }

    static void OnDefaultEngineOptions(const std::shared_ptr<DefaultEngineOptionsMsg>& message)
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
};

[[maybe_unused]] const auto& s_ProductSlots = *new ProductSlots;

}
}
