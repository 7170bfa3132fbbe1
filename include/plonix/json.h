#pragma once

#include <optional>

#include <plonix/stringhelpers.h>

namespace plonix {

/// Returns `text` as a JSON string, quotes included. Quotes, both slashes and control characters
/// are escaped; bytes above 0x7F pass through unchanged.
String QuoteJSON(std::string_view text);

/// Returns `"name":"value"`, a member of an object.
String JSONPair(std::string_view name, std::string_view value);

// The parts must already be JSON.

String JSONObject(const vector<String>& members);
String JSONArray(const vector<String>& values);

/// Reads an object, or an array of objects. Values other than strings, such as nested objects, are
/// returned as JSON. Returns nothing if the text is anything else.
std::optional<vector<OptionMap>> JSONToOptions(const String& text);

}
