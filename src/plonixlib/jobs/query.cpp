#include <plonix/query.h>

#include <algorithm>
#include <optional>

#include <boost/regex.hpp>

#include <plonix/datetext.h>
#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/parameter.h>
#include <plonix/product.h>
#include <plonix/stringhelpers.h>
#include <plonix/utf8.h>
#include <zelk/instream.h>
#include <zelk/log.h>
#include <zelk/outstream.h>
#include <zelk/tokenizer.h>

#include "model/jsonparser.h"

namespace plonix {
namespace {

constexpr int k_MaxQueryDepth = 64;

template <class Meaning>
struct QueryWord {
    const char* word;
    Meaning meaning;
};

constexpr QueryWord<Query::Combination> k_CombinationWords[] = {
    {"*", Query::Combination::All},  {"all", Query::Combination::All},
    {"?", Query::Combination::Any},  {"any", Query::Combination::Any},
    {"0", Query::Combination::None}, {"none", Query::Combination::None},
};

constexpr QueryWord<SearchElement::Operation> k_OperationWords[] = {
    {"=", SearchElement::Operation::Equals},      {"is", SearchElement::Operation::Equals},
    {":", SearchElement::Operation::Contains},    {"contains", SearchElement::Operation::Contains},
    {"*", SearchElement::Operation::Matches},     {"matches", SearchElement::Operation::Matches},
    {"<", SearchElement::Operation::Less},        {"below", SearchElement::Operation::Less},
    {"before", SearchElement::Operation::Less},   {">", SearchElement::Operation::Greater},
    {"above", SearchElement::Operation::Greater}, {"after", SearchElement::Operation::Greater},
};

template <class Meaning, size_t count>
std::optional<Meaning> MeaningOf(const String& word, const QueryWord<Meaning> (&words)[count])
{
    const auto row = std::ranges::find_if(words, [&](auto& known) { return word %= known.word; });
    return row == std::end(words) ? std::nullopt : std::optional(row->meaning);
}

[[noreturn]] void ThrowMalformedQuery(const String& message)
{
    throw QueryException(message, "QueryFromJSON");
}

void CheckQueryDepth(int depth, const char* method)
{
    if (depth > k_MaxQueryDepth)
        throw QueryException("Query is nested too deeply", method);
}

bool IsQueryList(const String& text)
{
    return text.StartsWith("[") && text.EndsWith("]");
}

/// Returns the trimmed items between the outer brackets.
vector<String> SplitQueryList(const String& list)
{
    const vector<StringTokenizer::Quotes> quotes = {{'[', ']'}, {'"', '"'}};
    vector<String> items = StringTokenizer(list.Mid(1, list.Length() - 2), ',', quotes).GetAll();
    for (String& item : items)
        item.Trim();
    return items;
}

bool IsSearchElement(const vector<String>& items)
{
    return items.size() == 3 && std::ranges::none_of(items, IsQueryList);
}

/// Removes a leading "!" or "not ", and returns whether there was one.
bool CutNegation(String& operation)
{
    for (const std::string_view prefix : {"!", "not "}) {
        if (operation.StartsWith(prefix)) {
            operation.Delete(0, prefix.size()).Trim();
            return true;
        }
    }
    return false;
}

/// Reads JSON's escapes for single characters. All other backslashes belong to the text, as in the regular
/// expression "\d" or the path "C:\users".
String ReadQueryText(const String& item)
{
    static const boost::regex s_Escapes(R"((\\[\\"])|\\/|(\\u[0-9a-fA-F]{4})+)");

    const auto read = [](const boost::smatch& escapes) {
        picojson::value text;
        const bool isLeftToDequote = escapes[1].matched;
        if (isLeftToDequote || !ParseJSON("\"" + escapes.str() + "\"", text).Empty())
            return escapes.str();
        return text.get<std::string>();
    };
    return DequoteAndUnescape(
        boost::regex_replace(static_cast<const std::string&>(item), s_Escapes, read));
}

SearchElement ParseSearchElement(const vector<String>& items)
{
    String word = ReadQueryText(items[1]).Trim().MakeLower();
    const bool negate = CutNegation(word);
    const auto operation = MeaningOf(word, k_OperationWords);
    if (!operation)
        ThrowMalformedQuery("Cannot determine query operation from: " + word);
    return {ReadQueryText(items[0]), negate, *operation, ReadQueryText(items[2])};
}

Query ParseQueryItems(std::span<const String> items, int depth)
{
    CheckQueryDepth(depth, "QueryFromJSON");

    Query query;
    if (items.empty())
        return query;
    if (const auto combination = MeaningOf(DequoteAndUnescape(items[0]), k_CombinationWords)) {
        query.combination = *combination;
        items = items.subspan(1);
    }

    for (const String& item : items) {
        if (!IsQueryList(item))
            ThrowMalformedQuery("Element is not a list: " + item);

        const vector<String> parts = SplitQueryList(item);
        if (IsSearchElement(parts))
            query.elements.push_back(ParseSearchElement(parts));
        else
            query.queries.push_back(ParseQueryItems(parts, depth + 1));
    }
    return query;
}

template <class Enum>
Enum UnpackQueryEnum(InStream& in)
{
    unsigned char number = 0;
    in.Get(number);
    return static_cast<Enum>(number);
}

Query UnpackNestedQuery(InStream& in, int depth)
{
    CheckQueryDepth(depth, "UnpackQuery");

    Query query;
    query.combination = UnpackQueryEnum<Query::Combination>(in);

    uint64 count = 0;
    for (in.Get(count); count > 0; --count) {
        SearchElement& element = query.elements.emplace_back();
        in.Get(element.name);
        in.Get(element.negate);
        element.operation = UnpackQueryEnum<SearchElement::Operation>(in);
        in.Get(element.value);
    }
    for (in.Get(count); count > 0; --count)
        query.queries.push_back(UnpackNestedQuery(in, depth + 1));
    return query;
}

/// Returns UTC. Throws for a string that is neither a number of milliseconds nor a date.
Time ReadQueriedTime(const String& text)
{
    if (!text.ContainsOneNotOf("0123456789"))
        return Time(text.Int64());
    if (const std::optional<Time> date = ReadDate(text))
        return *date;
    throw QueryException("There is no date such as 2027/01/31 in: " + text, "Found");
}

std::partial_ordering CompareByKind(const Parameter* parameter, const String& actual,
                                    const String& wanted)
{
    switch (parameter ? parameter->GetType() : Parameter::Text) {
    case Parameter::Int: return actual.Int64() <=> wanted.Int64();
    case Parameter::Uint: return actual.Uint64() <=> wanted.Uint64();
    case Parameter::Float: return actual.Float64() <=> wanted.Float64();
    case Parameter::Time: {
        const Time limit = ReadQueriedTime(wanted);
        const Time time(actual.Int64());
        return time > Time() ? time <=> limit : std::partial_ordering::unordered;
    }
    default: return actual <=> wanted;
    }
}

String QueriedValue(const Job& job, const String& name)
{
    if (name %= p_ID) // a worker asks for hundreds of jobs at once
        return job.ID().ToString();
    if (!(name %= "Type"))
        return ConvertLatin1(job.FormatStringWithParameters("$(" + name + ")"));

    const auto product = JobFactory::GetProduct(job.Type());
    return product ? product->Name() : String();
}

bool HasProductType(const Job& job, const String& product)
{
    UID type;
    return JobFactory::FindType(product, type) && type == job.Type();
}

/// Returns nothing if the answer is open, such as whether an unfinished job ends after a date.
std::optional<bool> PassesOperation(const Job& job, const SearchElement& element)
{
    using enum SearchElement::Operation;

    if (element.operation == Equals && (element.name %= "Type"))
        return HasProductType(job, element.value);

    const String actual = QueriedValue(job, element.name);
    const String& wanted = element.value;
    const auto compare = [&] {
        const auto parameter = JobFactory::GetTypeParameterInfo(job.Type(), element.name);
        return CompareByKind(parameter.get(), actual.to_lower(), wanted.to_lower());
    };

    switch (element.operation) {
    case Equals: return actual %= wanted;
    case Contains: return actual.to_lower().Contains(wanted.to_lower());
    // Lower-casing the pattern instead would change escapes such as "\D".
    case Matches: return actual.to_lower().RegexMatch(wanted) || actual.RegexMatch(wanted);
    case Less: return compare() < 0;
    case Greater: {
        const std::partial_ordering order = compare();
        if (order == std::partial_ordering::unordered)
            return {};
        return order > 0;
    }
    }
    return false;
}

/// Returns `ifUnknown` for a test without an answer, even if it is negated.
bool MatchesElement(const Job& job, const SearchElement& element, bool ifUnknown)
{
    try {
        const std::optional<bool> passes = PassesOperation(job, element);
        return passes ? *passes != element.negate : ifUnknown;
    } catch (const Exception& e) {
        LogWarning("Unable to test '" + element.name + "' of job '" + job.Name()
                   + "' for a query: " + e.Message());
        return ifUnknown;
    }
}

bool MatchesQuery(const Job& job, const Query& query, bool ifUnknown)
{
    const bool ifPartUnknown = ifUnknown != (query.combination == Query::Combination::None);
    const auto anyYields = [&](bool result) {
        return std::ranges::any_of(
                   query.elements,
                   [&](auto& test) { return MatchesElement(job, test, ifPartUnknown) == result; })
            || std::ranges::any_of(query.queries, [&](auto& nested) {
                   return MatchesQuery(job, nested, ifPartUnknown) == result;
               });
    };

    switch (query.combination) {
    case Query::Combination::All: return !anyYields(false);
    case Query::Combination::Any: return anyYields(true);
    case Query::Combination::None: return !anyYields(true);
    }
    return true;
}

}

QueryException::QueryException(const String& message, const String& method)
    : Exception("Query", method, Err::BadArgument, message)
{
}

Query QueryFromJSON(String json)
{
    if (json.Trim().Empty())
        return {};
    if (!IsQueryList(json))
        ThrowMalformedQuery("JSON is not a list: " + json);

    const vector<String> items = SplitQueryList(json);
    if (IsSearchElement(items))
        return {Query::Combination::All, {ParseSearchElement(items)}, {}};
    return ParseQueryItems(items, 1);
}

void PackQuery(const Query& query, OutStream& out)
{
    out.Put(static_cast<unsigned char>(query.combination));
    out.Put(static_cast<uint64>(query.elements.size()));
    for (const SearchElement& element : query.elements) {
        out.Put(element.name);
        out.Put(element.negate);
        out.Put(static_cast<unsigned char>(element.operation));
        out.Put(element.value);
    }
    out.Put(static_cast<uint64>(query.queries.size()));
    for (const Query& nested : query.queries)
        PackQuery(nested, out);
}

Query UnpackQuery(InStream& in, unsigned int /*version*/)
{
    return UnpackNestedQuery(in, 1);
}

bool Job::Found(const Query& query) const
{
    // A test without an answer selects no job, because the selected ones may be about to be deleted.
    return MatchesQuery(*this, query, /*ifUnknown=*/false);
}

}
