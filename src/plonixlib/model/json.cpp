#include <plonix/json.h>

#include <cmath>

#include <zelk/format.h>

#include "model/jsonparser.h"

namespace plonix {

namespace {

// Each level of a product's sub-parameters takes an array and an object.
constexpr int k_MaxJSONDepth = 200;

/// picojson's default context limits the nesting of arrays but not of objects, and throws
/// std::overflow_error for a number such as 1e999.
class BoundedParseContext : public picojson::default_parse_context {
public:
    BoundedParseContext(picojson::value& out, int depth)
        : default_parse_context(&out),
          m_Depth(depth)
    {
    }

    bool set_number(double number)
    {
        return std::isfinite(number) && default_parse_context::set_number(number);
    }

    template <class Input>
    bool parse_array_item(Input& in, size_t)
    {
        return ParseChild(in, out_->get<picojson::array>().emplace_back());
    }

    template <class Input>
    bool parse_object_item(Input& in, const std::string& key)
    {
        return ParseChild(in, out_->get<picojson::object>()[key]);
    }

private:
    template <class Input>
    bool ParseChild(Input& in, picojson::value& child)
    {
        BoundedParseContext context(child, m_Depth + 1);
        return m_Depth < k_MaxJSONDepth && picojson::_parse(context, in);
    }

    int m_Depth;
};

/// Returns a string as it is, and any other value as JSON.
String TextOf(const picojson::value& value)
{
    if (value.is<std::string>())
        return value.to_str();
    // The library writes 17 digits: 0.7 would become 0.69999999999999996.
    const double number = value.is<double>() ? value.get<double>() : 0;
    return number != std::floor(number) ? SFormat("%.15g", number) : String(value.serialize());
}

}

String QuoteJSON(std::string_view text)
{
    constexpr std::string_view k_Special = "\\\"/\b\f\n\r\t";
    constexpr std::string_view k_Escapes = "\\\"/bfnrt";

    String quoted = "\"";
    for (const char c : text) {
        if (const size_t index = k_Special.find(c); index != k_Special.npos) {
            quoted += '\\';
            quoted += k_Escapes[index];
        } else if (static_cast<unsigned char>(c) < ' ') {
            quoted += SFormat("\\u%04x", c);
        } else {
            quoted += c;
        }
    }
    quoted += '"';
    return quoted;
}

String JSONPair(std::string_view name, std::string_view value)
{
    return QuoteJSON(name) + ':' + QuoteJSON(value);
}

String JSONObject(const vector<String>& members)
{
    return "{" + JoinStrings(members, ",") + '}';
}

String JSONArray(const vector<String>& values)
{
    return "[" + JoinStrings(values, ",") + ']';
}

std::optional<vector<OptionMap>> JSONToOptions(const String& text)
{
    // The parser stops after the first value. In brackets, the whole text is one.
    picojson::value json;
    if (!ParseJSON('[' + text + ']', json).Empty() || !json.contains(0))
        return std::nullopt;
    if (json.get(0).is<picojson::array>())
        json = picojson::value(json.get(0));

    vector<OptionMap> objects;
    for (const picojson::value& object : json.get<picojson::array>()) {
        if (!object.is<picojson::object>())
            return std::nullopt;
        OptionMap& options = objects.emplace_back();
        for (const auto& [name, value] : object.get<picojson::object>())
            options[String(name)] = TextOf(value);
    }
    return objects;
}

String ParseJSON(const String& text, picojson::value& result)
{
    const std::string_view source = text.c_str();
    BoundedParseContext context(result, 0);
    std::string error;
    picojson::_parse(context, source.begin(), source.end(), &error);
    return error;
}

}
