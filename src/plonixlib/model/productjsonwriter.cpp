#include <plonix/productjson.h>

#include <plonix/json.h>
#include <plonix/product.h>
#include <plonix/secrets.h>

#include "model/commandflags.h"

namespace plonix {

namespace {

const char* KindNameForJSON(Parameter::TYPE kind)
{
    const bool named = kind >= Parameter::None && kind <= Parameter::LastError;
    return k_ParameterTypeNames[named ? kind : Parameter::None];
}

template <class Table>
vector<String> NamesOfFlags(int flags, const Table& table)
{
    vector<String> names;
    for (const auto& [bit, name] : table) {
        if (flags & bit)
            names.emplace_back(name);
    }
    return names;
}

OptionMap ExportedSettings(const Parameter& parameter)
{
    OptionMap settings = parameter.GetAllSettings();
    if (IsSecret(parameter))
        settings.erase(Setting::Default);
    return settings;
}

/// Each `indent` is the level of the line on which the returned string begins.
class ProductWriter {
public:
    explicit ProductWriter(bool readable) : m_Readable(readable), m_Space(readable ? " " : "") {}

    String Write(const Product& product) const
    {
        const vector<String> members = {
            StringMember("Type", product.GetType().ToString()),
            StringMember("Class", product.Class()),
            StringMember("Name", product.Name()),
            StringMember("ShortHelp", product.StoredShortHelp()),
            StringMember("LongHelp", product.StoredLongHelp()),
            Member("DefaultEnabled", product.DefaultEnabled() ? k_True : k_False),
            Member("Queue", std::to_string(product.Queue())),
            ListMember("Aliases", product.GetAliases()),
            BlockMember("Parameters", "[]", Parameters(product, 2), 1),
            Commands(product, 1),
            AutoDetect(product.GetAutoDetectStrings(), 1),
        };
        return Block("{}", members, 0);
    }

private:
    vector<String> Parameters(const Product& product, int indent) const
    {
        vector<String> objects;
        for (const Parameter& parameter : product.GetParams())
            objects.push_back(ParameterObject(parameter, indent));
        return objects;
    }

    vector<String> SubParameters(const Parameter& group, int indent) const
    {
        vector<String> objects;
        for (const Parameter& parameter : group.GetSubParams())
            objects.push_back(ParameterObject(parameter, indent));
        return objects;
    }

    String ParameterObject(const Parameter& parameter, int indent) const
    {
        vector<String> members = {
            StringMember("Type", KindNameForJSON(parameter.GetType())),
            ListMember("Flags", NamesOfFlags(parameter.GetFlags(), k_ParameterFlagNames)),
        };
        if (const OptionMap settings = ExportedSettings(parameter); !settings.empty())
            members.push_back(MapMember("Settings", settings, m_Space, indent + 1));
        // Choices have a space after the colon in the compact form too.
        if (parameter.GetChoicesCount() > 0)
            members.push_back(MapMember("Choices", parameter.GetChoices(), " ", indent + 1));
        if (parameter.GetType() == Parameter::Parameters)
            members.push_back(
                BlockMember("Parameters", "[]", SubParameters(parameter, indent + 2), indent + 1));
        return Block("{}", members, indent);
    }

    String Commands(const Product& product, int indent) const
    {
        if (product.GetCommandCount() == 0)
            return QuoteJSON("Commands") + ':' + NewLine(indent) + "[]";

        vector<String> objects;
        for (size_t i = 0; i < product.GetCommandCount(); ++i)
            objects.push_back(CommandObject(*product.GetCommand(i), indent + 1));
        return BlockMember("Commands", "[]", objects, indent);
    }

    String CommandObject(const Command& command, int indent) const
    {
        const vector<String> members = {
            StringMember("Name", command.GetName()),
            ListMember("Flags", NamesOfFlags(command.GetFlags(), k_CommandFlagNames)),
            StringMember("Help", command.GetStoredHelp()),
            StringMember("Restriction", command.GetRestrictionName()),
            StringMember("Itemizer", command.GetItemizer()),
        };
        return Block("{}", members, indent);
    }

    String AutoDetect(const Product::AutoDetectStrings& rules, int indent) const
    {
        vector<String> members;
        for (const auto& [trigger, updates] : rules)
            members.push_back(MapMember(trigger, updates, m_Space, indent + 1));
        return BlockMember("AutoDetect", "{}", members, indent);
    }

    // Layout

    String Member(const String& key, const String& json) const
    {
        return QuoteJSON(key) + ':' + m_Space + json;
    }

    String StringMember(const String& key, const String& value) const
    {
        return Member(key, QuoteJSON(value));
    }

    /// An array of strings on one line.
    template <class Strings>
    String ListMember(const String& key, const Strings& strings) const
    {
        vector<String> items;
        for (const String& item : strings)
            items.push_back(QuoteJSON(item));
        return Member(key, '[' + m_Space + JoinStrings(items, ',' + m_Space) + m_Space + ']');
    }

    /// An object of strings, one on each line.
    template <class Pairs>
    String MapMember(const String& key, const Pairs& pairs, const String& space, int indent) const
    {
        vector<String> members;
        for (const auto& [name, value] : pairs)
            members.push_back(QuoteJSON(name) + ':' + space + QuoteJSON(value));
        return BlockMember(key, "{}", members, indent);
    }

    String BlockMember(const String& key, std::string_view brackets, const vector<String>& items,
                       int indent) const
    {
        return QuoteJSON(key) + ':' + NewLine(indent) + Block(brackets, items, indent);
    }

    /// Each bracket and each item is on a line of its own.
    String Block(std::string_view brackets, const vector<String>& items, int indent) const
    {
        String json(brackets.front(), 1);
        if (!items.empty())
            json += NewLine(indent + 1) + JoinStrings(items, ',' + NewLine(indent + 1));
        return json + NewLine(indent) + brackets.back();
    }

    String NewLine(int indent) const { return m_Readable ? '\n' + String('\t', indent) : String(); }

    bool m_Readable;
    String m_Space;
};

}

String SSaveProduct(const Product& product, bool readable)
{
    return ProductWriter(readable).Write(product);
}

}
