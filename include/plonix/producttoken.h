#pragma once

#include <memory>

namespace plonix {

class ProductUsage;

/// Held by every job that the factory creates, and by every copy of such a job. A product whose
/// removal is pending stays installed until its last token is destroyed. That takes the product
/// table's lock.
using ProductToken = std::shared_ptr<const ProductUsage>;

}
