#include <plonix/productjson.h>

#include <algorithm>
#include <climits>

#include <plonix/product.h>
#include <zelk/calltrace.h>
#include <zelk/filestream.h>

#include "model/commandflags.h"
#include "model/jsonparser.h"

namespace plonix {

namespace {

using JSON = picojson::value;

/// Checks the types of JSON values, and throws in the name of one reading function.
struct TypeCheck {
    const char* method;

    [[noreturn]] void Fail(const char* message) const
    {
        Exception::Throw("Product", method, Err::NotCreated, message);
    }

    template <class T>
    const T& As(const JSON& value, const char* message) const
    {
        if (!value.is<T>())
            Fail(message);
        return value.get<T>();
    }

    /// An absent member reads as an empty array or object.
    template <class T>
    const T& Optional(const JSON& object, const char* key, const char* message) const
    {
        static const T k_Absent;
        return object.contains(key) ? As<T>(object.get(key), message) : k_Absent;
    }
};

constexpr TypeCheck k_ProductCheck{"SLoadProduct"};
constexpr TypeCheck k_ParameterCheck{"LoadParameters"};

/// Returns an empty string if the member is absent or not a string.
String StringOf(const JSON& object, const char* key)
{
    const JSON& value = object.get(key);
    return value.is<std::string>() ? String(value.get<std::string>()) : String();
}

vector<String> StringsIn(const picojson::array& array)
{
    vector<String> strings;
    for (const JSON& element : array) {
        if (element.is<std::string>())
            strings.emplace_back(element.get<std::string>());
    }
    return strings;
}

int FlagsIn(const picojson::array& names, int (*translate)(const String&))
{
    int flags = 0;
    for (const String& name : StringsIn(names))
        flags |= translate(name);
    return flags;
}

void LoadParameterFields(const JSON& json, MutableParameterInfo parameter)
{
    const TypeCheck& check = k_ParameterCheck;

    const auto& flags =
        check.Optional<picojson::array>(json, "Flags", "Parameter Flags is not an array");
    parameter.SetFlags(FlagsIn(flags, STranslateParameterFlag));

    const auto& settings =
        check.Optional<picojson::object>(json, "Settings", "Parameter Settings is not an object");
    for (const auto& [name, value] : settings)
        parameter.SetSetting(
            name, check.As<std::string>(value, "Parameter Settings value is not a string"));

    const auto& choices =
        check.Optional<picojson::object>(json, "Choices", "Parameter Choices is not an object");
    for (const auto& [value, display] : choices)
        parameter.AddChoice(
            value, check.As<std::string>(display, "Parameter Choice value is not a string"));
}

/// `owner` is a product or a group of sub-parameters. A product's own list has depth 1.
template <class Owner>
void LoadParameters(const JSON& list, Owner& owner, int depth)
{
    const TypeCheck& check = k_ParameterCheck;

    for (const JSON& json :
         check.As<picojson::array>(list, "Parameters setting is not a JSON list")) {
        if (depth > k_MaxParameterDepth)
            check.Fail("Parameters are nested too deeply");
        check.As<picojson::object>(json, "Parameter is not a JSON object");
        const String kind =
            check.As<std::string>(json.get("Type"), "Parameter Type is not a string");

        MutableParameterInfo parameter =
            owner.NewParam(static_cast<Parameter::TYPE>(STranslateParameterFlag(kind)));
        LoadParameterFields(json, parameter);
        if (!json.contains("Parameters"))
            continue;
        if (parameter->GetType() != Parameter::Parameters)
            check.Fail("Only 'Parameters' type can have sub-parameter list");
        LoadParameters(json.get("Parameters"), parameter, depth + 1);
    }
}

void LoadCommands(const JSON& source, Product& product)
{
    const TypeCheck& check = k_ProductCheck;

    for (const JSON& json :
         check.Optional<picojson::array>(source, "Commands", "Product Commands is not a list")) {
        check.As<picojson::object>(json, "Product Command definition is not an object");
        const auto& flags =
            check.Optional<picojson::array>(json, "Flags", "Product Command Flags is not a list");

        const auto command = product.AddCommand(FlagsIn(flags, STranslateCommandFlag));
        command->SetName(StringOf(json, "Name"));
        command->SetHelp(StringOf(json, "Help"));
        command->SetRestrictionName(StringOf(json, "Restriction"));
        command->SetItemizer(StringOf(json, "Itemizer"));
    }
}

Product::AutoDetectStrings LoadAutoDetect(const JSON& source)
{
    const TypeCheck& check = k_ProductCheck;

    Product::AutoDetectStrings rules;
    const auto& triggers = check.Optional<picojson::object>(
        source, "AutoDetect", "Product AutoDetect definition is not an object");
    for (const auto& [trigger, json] : triggers) {
        const auto& updates = check.As<picojson::object>(
            json, "Product AutoDetect changes definition is not an object");
        for (const auto& [name, value] : updates) {
            if (value.is<std::string>())
                rules[trigger][name] = value.get<std::string>();
        }
    }
    return rules;
}

int LoadQueue(const JSON& value)
{
    if (value.is<double>())
        return static_cast<int>(std::clamp<double>(value.get<double>(), INT_MIN, INT_MAX));

    const String text = k_ProductCheck.As<std::string>(value, "Product Queue is not a number");
    // Older files name the queue by an ID, of which there was only one.
    if (UID id; id.FromString(text))
        return id ? Product::LargeFileTransfer : Product::GeneralPurpose;
    return text.Int();
}

void LoadProductFields(const JSON& json, Product& product)
{
    const String name = StringOf(json, "Name");
    product.SetName(name.Empty() ? "New Product - " + product.GetType().ToString() : name);
    product.SetHelp(StringOf(json, "ShortHelp"), StringOf(json, "LongHelp"));

    if (const JSON& enabled = json.get("DefaultEnabled"); enabled.is<bool>())
        product.SetDefaultEnabled(enabled.get<bool>());
    if (json.contains("Queue"))
        product.SetQueue(static_cast<Product::DispatchQueue>(LoadQueue(json.get("Queue"))));
    if (const JSON& aliases = json.get("Aliases"); aliases.is<picojson::array>()) {
        for (const String& alias : StringsIn(aliases.get<picojson::array>()))
            product.AddAlias(alias);
    }
}

}

std::shared_ptr<Product> SLoadProduct(const String& text)
{
    _CallEntry here;

    JSON json;
    if (const String error = ParseJSON(text, json); !error.Empty())
        Exception::Throw("Product", "SLoadProduct", Err::ReadFailed, error);
    k_ProductCheck.As<picojson::object>(json, "JSON source is not a Product object");

    const UID type(StringOf(json, "Type"), /*throwOnError=*/false);
    const String className =
        k_ProductCheck.As<std::string>(json.get("Class"), "Product definition missing Class");
    // A file lists its standard parameters itself.
    auto product =
        std::make_shared<Product>(className, type ? type : UID(true), /*standardParameters=*/false);

    LoadProductFields(json, *product);
    if (json.contains("Parameters"))
        LoadParameters(json.get("Parameters"), *product, 1);
    LoadCommands(json, *product);
    product->SetAutoDetectStrings(LoadAutoDetect(json));
    product->SetStandardParameters(true);
    return product;
}

std::shared_ptr<Product> SLoadProductFile(const Path& file)
{
    _CallEntry here;

    try {
        String text;
        for (InFile in(file); !in.EndOfFile();)
            text += in.Line();
        return SLoadProduct(text);
    } catch (const Exception&) {
        return nullptr;
    }
}

int STranslateCommandFlag(const String& name)
{
    for (const auto& [flag, flagName] : k_CommandFlagNames) {
        if (name %= flagName)
            return flag;
    }
    return 0;
}

}
