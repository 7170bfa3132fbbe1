#pragma once

namespace plonix {

class Product;

/// Appends the parameters that every job has.
void AddStandardJobParameters(Product& product);

}
