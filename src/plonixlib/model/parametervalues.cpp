#include <plonix/parametervalues.h>

#include <algorithm>
#include <cmath>

#include <plonix/parameter.h>
#include <plonix/stringhelpers.h>
#include <zelk/guarded.h>
#include <zelk/log.h>
#include <zelk/tokenizer.h>

namespace plonix {

namespace {

/// Removes the empty items of a list that does not allow them. Warns once for each kind of
/// parameter and each `context`.
void DropEmptyItems(const Parameter& list, vector<String>& items, std::string_view context)
{
    static auto& s_Warned = *new Guarded<set<std::pair<Parameter::TYPE, String>>>;

    if (list.List_GetAllowEmpty() || std::erase(items, String()) == 0)
        return;
    if (!s_Warned.Lock()->emplace(list.GetType(), context).second)
        return;
    LogWarning(String("Product '") + list.GetTypeString() + "' found empty value " + context
               + " parameter '" + list.GetName() + "'");
}

vector<String>::const_iterator FindField(const vector<String>& fields, const String& name)
{
    return std::ranges::find_if(fields, [&](const String& field) { return field %= name; });
}

}

String Parameter::List_Pack(const vector<String>& items) const
{
    vector<String> kept = items;
    DropEmptyItems(*this, kept, "Packing");

    const String separator = List_GetSeparator();
    String value;
    for (const String& item : kept)
        AppendSeparated(value, separator, item);
    return value;
}

vector<String> Parameter::List_Unpack(const String& value) const
{
    vector<String> items = SplitAndTrim(value, List_GetSeparator());
    DropEmptyItems(*this, items, "in");
    return items;
}

vector<String> Parameter::Multi_GetFields() const
{
    return StringToStrings(GetSetting(Setting::Names));
}

bool Parameter::Multi_HasField(const String& field) const
{
    const vector<String> fields = Multi_GetFields();
    return FindField(fields, field) != fields.end();
}

String Parameter::Multi_Assemble(const vector<String>& values) const
{
    return JoinStrings(values, Multi_GetSeparator());
}

vector<String> Parameter::Multi_Disassemble(const String& value) const
{
    vector<String> values = StringTokenizer(value, Multi_GetSeparator()).GetAll();
    values.resize(std::max(values.size(), Multi_GetFields().size()));
    return values;
}

String Parameter::Multi_GetField(const String& value, size_t position) const
{
    return StringTokenizer(value, Multi_GetSeparator()).GetChunk(position);
}

String Parameter::Multi_GetField(const String& value, const String& field) const
{
    const vector<String> fields = Multi_GetFields();
    const auto found = FindField(fields, field);
    return found == fields.end() ? String() : Multi_GetField(value, found - fields.begin());
}

vector<UID> StringToUIDs(const String& text, const String& separator)
{
    vector<UID> ids;
    for (const String& item : SplitAndTrim(text, separator)) {
        if (UID id; id.FromString(item))
            ids.push_back(id);
    }
    return ids;
}

set<UID> StringToUIDSet(const String& text, const String& separator)
{
    const vector<UID> ids = StringToUIDs(text, separator);
    return {ids.begin(), ids.end()};
}

std::optional<UID> FindPool(const String& text, const map<UID, String>& pools)
{
    if (text %= "Whole System")
        return UID::Null;
    if (UID id; id.FromString(text))
        return id;
    for (const auto& [id, name] : pools) {
        if (name %= text)
            return id;
    }
    return std::nullopt;
}

String ReadMegabytes(const String& text)
{
    if (!text.RegexMatch(R"((?i)\s*\d*[.,]?\d+\s*G.*)"))
        return text;
    return std::to_string(std::lround(String(text).Replace(",", ".").Float64() * 950));
}

}
