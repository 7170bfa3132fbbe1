#include <algorithm>

#include <zelk/log.h>

#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/parameter.h>
#include <plonix/product.h>
#include <plonix/query.h>

namespace plonix {
namespace {

bool IsLessByKind(const Parameter* parameter, const String& a, const String& b)
{
    switch (parameter ? parameter->GetType() : Parameter::Text) {
    case Parameter::Int: return a.Int64() < b.Int64();
    case Parameter::Uint: return a.Uint64() < b.Uint64();
    case Parameter::Float: return a.Float64() < b.Float64();
    default: return a < b;
    }
}

String QueriedValue(const Job& job, const String& name)
{
    if (!(name %= "Type"))
        return job.FormatStringWithParameters("$(" + name + ")");

    const auto product = JobFactory::GetProduct(job.Type());
    return product ? product->Name() : String();
}

bool HasProductType(const Job& job, const String& product)
{
    UID type;
    return JobFactory::FindType(product, type) && type == job.Type();
}

bool PassesOperation(const Job& job, const SearchElement& element)
{
    using enum SearchElement::Operation;

    if (element.operation == Equals && (element.name %= "Type"))
        return HasProductType(job, element.value);

    const String original = QueriedValue(job, element.name);
    const String actual = original.to_lower();
    const String wanted = element.value.to_lower();
    const auto isLess = [&](const String& a, const String& b) {
        return IsLessByKind(JobFactory::GetTypeParameterInfo(job.Type(), element.name).get(), a, b);
    };

    switch (element.operation) {
    case Equals: return actual == wanted;
    case Contains: return actual.Contains(wanted);
    // Lower-casing the pattern instead would change escapes such as "\D".
    case Matches: return actual.RegexMatch(element.value) || original.RegexMatch(element.value);
    case Less: return isLess(actual, wanted);
    case Greater: return isLess(wanted, actual);
    }
    return false;
}

/// A test that cannot be evaluated does not match, even if it is negated: the selected jobs may be
/// about to be deleted.
bool MatchesElement(const Job& job, const SearchElement& element)
{
    try {
        return PassesOperation(job, element) != element.negate;
    } catch (const Exception& e) {
        LogWarning("Unable to test '" + element.name + "' of job '" + job.Name()
                   + "' for a query: " + e.Message());
        return false;
    }
}

}

bool Job::Found(const Query& query) const
{
    const auto anyYields = [&](bool result) {
        return std::ranges::any_of(
                   query.elements,
                   [&](auto& test) { return MatchesElement(*this, test) == result; })
            || std::ranges::any_of(query.queries,
                                   [&](auto& nested) { return Found(nested) == result; });
    };

    switch (query.combination) {
    case Query::Combination::All: return !anyYields(false);
    case Query::Combination::Any: return anyYields(true);
    case Query::Combination::None: return !anyYields(true);
    }
    return true;
}

}
