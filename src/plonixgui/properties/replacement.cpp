#include "properties/replacement.h"

#include <algorithm>
#include <array>
#include <string_view>

#include <plonix/enginenames.h>
#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/jobnames.h>
#include <plonix/parameter.h>
#include <plonix/processnames.h>
#include <plonix/product.h>

namespace plonix {

namespace {

/// Numbers that the farm reports, such as elapsed times.
bool IsMeasured(const Parameter& parameter)
{
    switch (parameter.GetType()) {
    case Parameter::Int:
    case Parameter::Uint:
    case Parameter::Float: return parameter.HasNoInputDisplay();
    default: return parameter.GetName() %= p_PeakMemoryUsage;
    }
}

}

bool IsReplaceable(const Parameter& parameter)
{
    static constexpr auto s_Fixed = std::to_array<std::string_view>(
        {p_Status, p_IncludeEngines, p_ExcludeEngines, p_WaitForJobID, p_WaitForWholeJob});
    return parameter.GetType() != Parameter::ID && parameter.GetType() != Parameter::Time
        && !IsMeasured(parameter)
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
