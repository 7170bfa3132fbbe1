#pragma once

#include <span>

#include <plonix/messagefactory.h>

namespace plonix {

struct CatalogueEntry {
    UID type;
    MessageAllocator allocator;
};

/// Every message class of the library.
std::span<const CatalogueEntry> MessageCatalogue();

}
