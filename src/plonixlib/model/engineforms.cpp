#include <plonix/engine.h>

#include <algorithm>
#include <atomic>

#include <plonix/enginevalues.h>
#include <plonix/json.h>
#include <plonix/product.h>
#include <plonix/productmanager.h>
#include <plonix/secrets.h>
#include <zelk/calltrace.h>
#include <zelk/inifile.h>
#include <zelk/log.h>

namespace plonix {

namespace {

constexpr const char* k_EngineSection = "Engine";

String ProductOptionsToJSON(const UID& type, const OptionMap& options)
{
    const auto product = ProductManager::GetProduct(type);
    vector<String> members;
    for (const auto& [name, value] : options) {
        if (!IsSecret(name, product.get()))
            members.push_back(JSONPair(name, value));
    }
    return QuoteJSON(type.ToString()) + ':' + JSONObject(members);
}

/// Reads a JSON object, or failing that an option string. A nested object is returned as JSON.
OptionMap ParseJSONOrOptions(const String& text)
{
    const auto objects = JSONToOptions(text);
    return objects && objects->size() == 1 ? objects->front() : StringToOptions(text);
}

void WriteProductSection(IniFile& file, const Product& product, const OptionMap& options)
{
    for (const Parameter& parameter : product.GetParams()) {
        const auto option = options.find(parameter.GetName());
        if (option != options.end() && !product.IsDefaultParam(option->first, option->second))
            file.SetValue(product.GetType().ToString(), option->first, option->second);
    }
}

void ReadProductSection(IniFile& file, const Product& product, ProductOptions& options)
{
    file.ResetCurrentKey();
    for (String name, value; file.GetNextValue(name, value);) {
        if (!product.IsDefaultParam(name, value))
            options[product.GetType()][name] = value;
    }
}

}

String CommonEngine::ToJSON(const ProductOptions& options) const
{
    static std::atomic<bool> s_Called = false;

    vector<String> members = {JSONPair(p_ID, ID().ToString())};
    for (const char* name : k_EngineSettings)
        members.push_back(JSONPair(name, Get(name)));
    for (const char* name : k_EngineFacts)
        members.push_back(JSONPair(name, Get(name)));
    for (const auto& [type, values] : options)
        members.push_back(ProductOptionsToJSON(type, values));

    return (s_Called.exchange(true) ? "," : "") + JSONObject(members);
}

void CommonEngine::FromJSON(const String& text, ProductOptions& options)
{
    _CallEntry here;

    for (const auto& [name, value] : ParseJSONOrOptions(String(text).TrimLeft(","))) {
        if (UID type; type.FromString(name))
            options[type] = ParseJSONOrOptions(value);
        else if (std::ranges::count(k_EngineSettings, std::string_view(name)) > 0)
            Set(name, value);
    }
}

void CommonEngine::ToEngineINI(IniFile& file, const ProductOptions& options) const
{
    _CallEntry here;

    file.InsertSection(k_EngineSection);
    SaveCommon(file);
    for (const UID& type : ProductManager::ListProducts()) {
        const auto values = options.find(type);
        if (const auto product = ProductManager::GetProduct(type);
            product && values != options.end())
            WriteProductSection(file, *product, values->second);
    }
}

void CommonEngine::FromEngineINI(IniFile& file, ProductOptions& options)
{
    _CallEntry here;

    while (file.SetNextSection()) {
        const String section = file.GetCurrentSection();
        if (section %= k_EngineSection)
            Load(file);
        else if (const auto product =
                     ProductManager::GetProduct(UID(section, /*throwOnError=*/false)))
            ReadProductSection(file, *product, options);
    }
}

void CommonEngine::SaveCommon(IniFile& file) const
{
    for (const auto& [name, value] : GetValues()) {
        if (!std::ranges::binary_search(k_EngineSettings, name, String::ciless()))
            continue;
        LogDebug("Saving: " + name + " = " + value);
        file.SetValue(name, value);
    }
}

}
