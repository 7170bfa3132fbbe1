#include "properties/replacement.h"

#include <algorithm>
#include <array>
#include <string_view>

#include <plonix/enginenames.h>
#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/jobnames.h>
#include <plonix/parameter.h>
#include <plonix/product.h>

namespace plonix {

bool IsReplaceable(const Parameter& parameter)
{
    static constexpr auto s_Fixed = std::to_array<std::string_view>(
        {p_Status, p_IncludeEngines, p_ExcludeEngines, p_WaitForJobID, p_WaitForWholeJob});
    return parameter.GetType() != Parameter::ID && parameter.GetType() != Parameter::Time
        && std::ranges::find(s_Fixed, std::string_view(parameter.GetName())) == s_Fixed.end();
}

void ReplaceInValues(Job& job, const String& from, const String& to, bool exact)
{
    const std::shared_ptr<const Product> product = JobFactory::GetProduct(job.Type());
    for (const auto& [name, value] : job.GetValues()) {
        const Parameter* const parameter = product ? product->FindParam(name) : nullptr;
        if (!parameter || IsReplaceable(*parameter))
            job.Set(name, String(value).Replace(from, to, exact));
    }
}

}
