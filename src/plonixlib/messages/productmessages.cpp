#include <plonix/productmessages.h>

#include <plonix/product.h>
#include <plonix/wire.h>

namespace plonix {
namespace {

// The flags of a ProductMsg
constexpr unsigned char k_HasProduct = 1;
constexpr unsigned char k_WasRemoved = 2;

}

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
    const int flags = (m_Product ? k_HasProduct : 0) | (m_Removed ? k_WasRemoved : 0);
    const Wire::Block block(wire, /*revision=*/0, flags);
    if (wire.Reading()) {
        m_Product = block.Flags() ? SLoadProduct(wire.In()) : nullptr;
        m_Removed = block.Flags() & k_WasRemoved;
    } else if (m_Product) {
        SSaveProduct(*m_Product, wire.Out());
    }
}

}
