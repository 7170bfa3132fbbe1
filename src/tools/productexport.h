#pragma once

#include <plonix/product.h>
#include <plonix/productjson.h>

namespace plonix {

/// Returns an installed product as JSON, with its help in place of the help IDs.
inline String ExportProduct(const Product& product, bool readable)
{
    const std::shared_ptr<Product> copy = product.DeepCopy();
    copy->ExpandHelp();
    return SSaveProduct(*copy, readable);
}

}
