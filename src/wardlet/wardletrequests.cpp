#include "wardletrequests.h"

#include <plonix/distributornames.h>
#include <plonix/jobfactory.h>
#include <plonix/product.h>

namespace plonix {

std::optional<OptionMap> ProductOptionChanges::ApplyTo(const UID& type, OptionMap current) const
{
    // The master keeps this counter by itself. Sending back an old value would repeat seeds.
    current.erase(p_NextSeed);

    OptionMap options = keepOthers ? current : OptionMap();
    for (const auto& [name, value] : values)
        options[name] = value;
    if (const auto product = JobFactory::GetProduct(type))
        product->FilterOutDefaults(options);

    if (keepOthers && options == current)
        return std::nullopt;
    return options;
}

}
