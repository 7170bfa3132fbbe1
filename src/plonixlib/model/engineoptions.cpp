#include <plonix/engineoptions.h>

namespace plonix {

bool ConformOptions(ProductOptions& options, const UID& product, const OptionMap& defaults)
{
    const auto isDefault = [&](const auto& option) {
        const auto found = defaults.find(option.first);
        return found != defaults.end() && found->second == option.second;
    };
    const auto own = options.find(product);
    return own != options.end() && std::erase_if(own->second, isDefault) > 0;
}

}
