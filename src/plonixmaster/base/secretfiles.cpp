#include "base/secretfiles.h"

#include <plonix/jobfactory.h>
#include <plonix/secrets.h>

namespace plonix {

int PermissionsFor(const map<UID, OptionMap>& optionsByProduct)
{
    for (const auto& [type, options] : optionsByProduct) {
        const auto product = JobFactory::GetProduct(type);
        for (const auto& [name, value] : options) {
            if (!value.Empty() && IsSecret(name, product.get()))
                return 0600;
        }
    }
    return 0;
}

}
