#include <plonix/product.h>

#include <unordered_map>

#include <plonix/help.h>
#include <plonix/secrets.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "model/handlertable.h"
#include "model/positions.h"
#include "model/standardparameters.h"

namespace plonix {

struct Product::Index {
    /// FNV-1a of the lower-case name, which ends at a null character as it does in comparisons.
    struct Hash {
        using is_transparent = void;
        size_t operator()(std::string_view name) const
        {
            size_t hash = 0xcbf29ce484222325;
            for (const char c : name.substr(0, name.find('\0')))
                hash = (hash ^ static_cast<unsigned char>(LowerCase(c))) * 0x100000001b3;
            return hash;
        }
    };
    struct Equal {
        using is_transparent = void;
        bool operator()(std::string_view a, std::string_view b) const { return EqualNoCase(a, b); }
    };

    std::unordered_map<String, size_t, Hash, Equal> positions;
    vector<std::shared_ptr<const Parameter>> pathParameters;
};

namespace {

bool CanHoldPaths(Parameter::TYPE type)
{
    return type == Parameter::File || type == Parameter::Dir || type == Parameter::FileList
        || type == Parameter::DirList || type == Parameter::Parameters;
}

/// Returns why the engine settings cannot supply the default of `parameter`, or an empty string.
String WhyNoEngineDefault(const Parameter* parameter, const String& name)
{
    if (!parameter)
        return "... could not find parameter '" + name + "'";
    if (!parameter->IsForEngine())
        return "... '" + name + "' does not have the Engine flag set";
    if (!parameter->IsOption())
        return "... '" + name + "' does not have the Option flag set";
    return {};
}

/// Splits "A=1;B=2" into trimmed names and values. Items without '=' are skipped.
vector<std::pair<String, String>> ParseOverrides(const String& overrides)
{
    vector<std::pair<String, String>> items;
    for (const String& item : SplitAndTrim(overrides, ";")) {
        if (item.Contains("="))
            items.emplace_back(item.LeftFirst("=").Trim(), item.RightFirst("=").Trim());
    }
    return items;
}

}

const char* DispatchQueueName(Product::DispatchQueue queue)
{
    switch (queue) {
    case Product::GeneralPurpose: return "General Purpose";
    case Product::LargeFileTransfer: return "Large File Transfer";
    case Product::Maintenance: return "Maintenance";
    }
    return "Unknown";
}

Product::Product(const String& className, const UID& type, bool standardParameters)
    : m_Type(type),
      m_Class(className),
      m_StandardParameters(standardParameters)
{
}

std::shared_ptr<Product> Product::DeepCopy() const
{
    auto copy = std::make_shared<Product>(*this);
    copy->ClearCache();
    for (auto& parameter : copy->m_Params)
        parameter = parameter->DeepCopy();
    for (auto& command : copy->m_Commands)
        command = std::make_shared<Command>(*command);
    return copy;
}

void Product::AddAlias(const String& alias)
{
    m_Aliases.insert(String(alias).Trim());
}

bool Product::IsName(std::string_view name) const
{
    return (m_Name %= name) || m_Aliases.contains(name);
}

String Product::ShortHelp() const
{
    return DefaultHelpTexts::IdToText(m_ShortHelp);
}

String Product::LongHelp() const
{
    return DefaultHelpTexts::IdToText(m_LongHelp);
}

void Product::SetHelp(const String& shortHelp, const String& longHelp)
{
    m_ShortHelp = DefaultHelpTexts::TextToId(shortHelp);
    m_LongHelp = DefaultHelpTexts::TextToId(longHelp);
}

void Product::ExpandHelp()
{
    m_ShortHelp = ShortHelp();
    m_LongHelp = LongHelp();
    for (const auto& parameter : m_Params)
        parameter->ExpandHelp();
    for (const auto& command : m_Commands)
        command->ExpandHelp();
}

void Product::SimplifyHelp()
{
    SetHelp(m_ShortHelp, m_LongHelp);
    for (const auto& parameter : m_Params)
        parameter->SimplifyHelp();
    for (const auto& command : m_Commands)
        command->SimplifyHelp();
}

size_t Product::PositionOf(std::string_view name) const
{
    if (m_Index) {
        const auto found = m_Index->positions.find(name);
        return found == m_Index->positions.end() ? m_Params.size() : found->second;
    }
    const auto hasName = [name](const auto& parameter) { return parameter->IsName(name); };
    return std::ranges::find_if(m_Params, hasName) - m_Params.begin();
}

std::shared_ptr<const Parameter> Product::GetParam(size_t position) const
{
    return ElementAt(m_Params, position);
}

std::shared_ptr<const Parameter> Product::GetParam(std::string_view name) const
{
    return GetParam(PositionOf(name));
}

const Parameter* Product::FindParam(std::string_view name) const
{
    const size_t position = PositionOf(name);
    return position < m_Params.size() ? m_Params[position].get() : nullptr;
}

MutableParameterInfo Product::NewParam(Parameter::TYPE type)
{
    if (m_StandardParameters && m_Params.empty())
        AddStandardJobParameters(*this);
    ClearCache();
    return _NewParam(m_Params, type);
}

MutableParameterInfo Product::GetMutableParam(size_t position)
{
    if (position >= m_Params.size())
        return {};
    ClearCache();
    return MutableParameterInfo(*m_Params[position]);
}

MutableParameterInfo Product::GetMutableParam(std::string_view name)
{
    return GetMutableParam(PositionOf(name));
}

void Product::MoveParam(size_t from, size_t to)
{
    ClearCache();
    MoveElement(m_Params, from, to);
}

void Product::DeleteParam(size_t position)
{
    ClearCache();
    EraseAt(m_Params, position);
}

void Product::DeleteParam(std::string_view name)
{
    ClearCache();
    // `name` may be the name of a parameter that is about to be destroyed.
    std::erase_if(m_Params, [kept = String(name)](const auto& parameter) {
        return parameter->GetName() %= kept;
    });
}

void Product::BuildIndex()
{
    auto index = std::make_shared<Index>();
    for (size_t position = 0; position < m_Params.size(); ++position) {
        const auto& parameter = m_Params[position];
        index->positions.emplace(parameter->GetName(), position);
        if (parameter->GetType() == Parameter::Alternate)
            index->positions.emplace(parameter->GetAlternate(), position);
        if (CanHoldPaths(parameter->GetType()))
            index->pathParameters.push_back(parameter);
    }
    m_Index = std::move(index);
}

std::span<const std::shared_ptr<const Parameter>> Product::PathParameters() const
{
    if (!m_Index)
        return {};
    return m_Index->pathParameters;
}

bool Product::IsDefaultParam(std::string_view name, const String& value) const
{
    const Parameter* parameter = FindParam(name);
    return parameter && parameter->IsDefault(value);
}

void Product::FilterOutDefaults(OptionMap& values) const
{
    std::erase_if(values,
                  [this](const auto& entry) { return IsDefaultParam(entry.first, entry.second); });
}

void Product::SetDefaults(const OptionMap& defaults)
{
    LogInfo(SFormat("Updating %zu Engine default%s for %s", defaults.size(),
                    defaults.size() == 1 ? "" : "s", m_Name.c_str()));

    for (const auto& [name, value] : defaults) {
        if (const String refusal = WhyNoEngineDefault(FindParam(name), name); !refusal.Empty()) {
            LogDebug(refusal);
            continue;
        }
        LogDebug("... Setting '" + name + "' to default: " + MaskSecret(name, value, this));
        const size_t position = PositionOf(name);
        m_Params[position] = std::make_shared<Parameter>(*m_Params[position]);
        GetMutableParam(position).SetDefault(value);
    }
}

void Product::OverrideDefaults(const String& overrides)
{
    for (const auto& [name, value] : ParseOverrides(overrides))
        GetMutableParam(name).SetDefault(value);
}

void Product::OverrideFlags(const String& overrides)
{
    for (const auto& [name, flags] : ParseOverrides(overrides))
        GetMutableParam(name).SetFlags(TranslateParameterFlags(flags));
}

std::shared_ptr<const Command> Product::GetCommand(size_t position) const
{
    return ElementAt(m_Commands, position);
}

std::shared_ptr<Command> Product::GetMutableCommand(size_t position)
{
    return ElementAt(m_Commands, position);
}

std::shared_ptr<Command> Product::AddCommand(int flags)
{
    return m_Commands.emplace_back(std::make_shared<Command>(flags));
}

void Product::MoveCommand(size_t from, size_t to)
{
    MoveElement(m_Commands, from, to);
}

void Product::DeleteCommand(size_t position)
{
    EraseAt(m_Commands, position);
}

void Product::DeleteCommand(std::string_view name)
{
    EraseAt(m_Commands, PositionOfName(m_Commands, name));
}

void Product::InstallGetHandler(const String& name, GetHandler handler)
{
    GetHandlers::Instance().Install(name, std::move(handler));
    LogDebug("Installed Get Handler: " + name);
}

void Product::InstallSetHandler(const String& name, SetHandler handler)
{
    SetHandlers::Instance().Install(name, std::move(handler));
    LogDebug("Installed Set Handler: " + name);
}

}
