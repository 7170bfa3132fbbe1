#pragma once

#include <memory>

#include <zelk/path.h>

// The JSON form of a product, in which it is exported, imported and shipped.
namespace plonix {

using namespace zelk;

class Product;

/// Writes help as the product holds it, so expand it first for a file that people read. The
/// defaults of secret parameters are left out. `readable` adds line breaks and indentation.
String SSaveProduct(const Product& product, bool readable);

/// Builds a product without installing it. Throws an Exception if `text` does not describe one.
std::shared_ptr<Product> SLoadProduct(const String& text);

/// Returns null, with the reason in the log, if the file is unreadable or not a product.
std::shared_ptr<Product> SLoadProductFile(const Path& file);

/// Returns the bit of a command flag's name, or 0 for an unknown name.
int STranslateCommandFlag(const String& name);

}
