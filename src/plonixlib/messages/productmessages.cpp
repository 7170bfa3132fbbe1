#include <plonix/productmessages.h>

#include <plonix/product.h>
#include <plonix/wire.h>

namespace plonix {

void SyncHelpMsg::Fields(Wire& wire)
{
    wire(m_HelpTexts);
}

String ProductMsg::DisplayAsString() const
{
    const String product =
        m_Product ? m_Product->GetType().ToString() + " " + m_Product->Name() : "No Product";
    return String(TypeName()) + ": " + product;
}

void ProductMsg::Fields(Wire& wire)
{
    const Wire::Block block(wire, /*revision=*/0, /*flags=*/m_Product ? 1 : 0);
    if (wire.Reading())
        m_Product = block.Flags() ? SLoadProduct(wire.In()) : nullptr;
    else if (m_Product)
        SSaveProduct(*m_Product, wire.Out());
}

}
