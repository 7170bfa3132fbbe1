#pragma once

#include <zelk/exception.h>

namespace zelk {
class InStream;
class OutStream;
}

namespace plonix {
using namespace zelk;

/// A test of one job parameter.
struct SearchElement {
    /// The numbers are sent over the network. An unknown operation never matches.
    enum class Operation : unsigned char { Equals, Contains, Matches, Less, Greater };

    String name; ///< A reference as written inside "$(...)", or "Type" for the job's product.
    bool negate = false;
    Operation operation = Operation::Equals;
    String value;

    bool operator==(const SearchElement&) const = default;
};

/// Selects jobs by their parameter values; see Job::Found. An empty query matches every job.
struct Query {
    /// How many of the elements and nested queries must match. The numbers are sent over the
    /// network.
    enum class Combination : unsigned char { All, Any, None };

    Combination combination = Combination::All;
    vector<SearchElement> elements;
    vector<Query> queries;

    bool operator==(const Query&) const = default;
};

/// A malformed query. Not logged when it is thrown.
class QueryException : public Exception {
public:
    QueryException(const String& message, const String& method);
};

/// Parses a query such as `["any", ["Name", "contains", "shot"], ["Priority", ">", "50"]]`.
/// Throws QueryException.
Query QueryFromJSON(String json);

void PackQuery(const Query& query, OutStream& out);
/// Throws if the stream ends early or the query is nested too deeply.
Query UnpackQuery(InStream& in, unsigned int version);

}
