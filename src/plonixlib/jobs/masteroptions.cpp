#include <plonix/masteroptions.h>

#include <plonix/distributornames.h>
#include <plonix/jobfactory.h>
#include <plonix/product.h>
#include <zelk/tokenizer.h>

namespace plonix {

std::optional<OptionMap> ProductOptionChanges::ApplyTo(const UID& type, OptionMap current) const
{
    // The master keeps this counter by itself. Sending back an old value would repeat seeds.
    current.erase(p_NextSeed);

    OptionMap options = keepOthers ? current : OptionMap();
    for (const String& name : removed)
        options.erase(name);
    for (const auto& [name, value] : values)
        options[name] = value;
    if (const auto product = JobFactory::GetProduct(type))
        product->FilterOutDefaults(options);

    if (keepOthers && options == current)
        return std::nullopt;
    return options;
}

vector<UserLimit> ParseUserLimits(const String& list)
{
    vector<UserLimit> limits;
    for (const String& entry : SplitAndTrim(list, ";")) {
        if (!entry.Empty())
            limits.push_back({entry.LeftFirst("=").TrimRight(), entry.RightFirst("=").Int()});
    }
    return limits;
}

bool FitsUserLimits(const String& user)
{
    // An open quote would hide the semicolons behind it.
    return !user.ContainsOneOf(";=") && StringTokenizer(user + "=1;next", ';').Count() == 2;
}

}
